// Which of the files inside a PDF would run as a program if they were opened.
import { safeName } from '../../core/files/results'

const RUNS = new Set(
  [
    // Programs, installers and what the system loads.
    'exe com scr pif msi msp mst msu cpl dll ocx sys appx appxbundle msix msixbundle appinstaller',
    'application appref-ms gadget jar jnlp app pkg dmg appimage run bin deb rpm snap flatpak flatpakref',
    // Scripts.
    'bat cmd ps1 psm1 vb vbs vbe js jse ws wsc wsf wsh sct hta sh bash zsh csh ksh command py pyw pyc pyz pl rb',
    // Shortcuts, settings and help files that start other programs.
    'lnk url scf desktop reg inf chm hlp msc diagcab settingcontent-ms library-ms search-ms',
    // Disk images, which hide their programs from the system's checks.
    'iso img vhd vhdx',
    // Office files with macros.
    'docm xlsm pptm dotm xltm potm ppsm ppam xlam xll'
  ].flatMap(line => line.split(' '))
)

/** It also judges the name that the file would get on disk: "x.exe." is written as "x.exe". */
export function runsAsProgram(name: string): boolean {
  return [name.trim(), safeName(name)].some(written =>
    RUNS.has(/\.([^.]+)$/.exec(written)?.[1]?.toLowerCase() ?? '')
  )
}
