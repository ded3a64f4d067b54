// Which of the files inside a PDF would run as a program if they were opened.
import { safeName } from '../../core/files/results'
import { mimeOf } from '../../core/util'

/**
 * The types that Outlook blocks as attachments ("Blocked attachments in Outlook") and that Chromium counts
 * as dangerous (`download_file_types.asciipb`), with Office's own that hold macros. Left out are those that
 * only hold data, such as certificates, mail and drawings: add a type when it joins one of those lists.
 */
const RUNS = new Set(
  [
    // Programs, installers and what the system loads.
    'exe com scr pif msi msp mst msu cpl dll drv ocx sys vxd fon appx appxbundle msix msixbundle appinstaller',
    'application appref-ms manifest local gadget u3p partial jar class jnlp xbap apk crx',
    'app pkg mpkg dmg prefpane qlgenerator seplugin xip mobileconfig configprofile wdgt',
    'appimage run bin out deb rpm snap flatpak flatpakref',
    // Scripts.
    'bat cmd ps1 ps1xml ps2 ps2xml psc1 psc2 psd1 psdm1 psm1 pssc cdxml msh msh1 msh2 mshxml msh1xml msh2xml',
    'vb vbs vbe vbp vbscript js jse ws wsc wsf wsh sct hta htc htt asp aspx bas prg fxp csh ksh bash zsh sh shar',
    'command tool scpt scptd applescript osas osax action workflow definition caction terminal',
    'py pyc pyd pyo pyw pyz pyzw pl rb inx isu rgs mof vsmacros printerexport',
    // Shortcuts, settings and help files that start other programs, and connections to other computers.
    'lnk url website webloc fileloc inetloc internetconnect networkconnect scf shb shs desktop rdp wsb iqy slk',
    'reg inf ins isp its job grp mmc msc cnt hlp hpj chi chm osd pcd plg prf ops xnk webpnp mcf asx swf spl',
    'diagcab settingcontent-ms library-ms search-ms searchconnector-ms xrm-ms',
    'theme themepack deskthemepack desktopthemepackfile',
    // Disk images, which hide their programs from the system's checks.
    'iso img vhd vhdx udf',
    // Office files with macros.
    'docm dotm wbk wll xlsm xlsb xltm xlam xla xll xlm xldm xlw pptm potm ppsm ppam ppa sldm vsdm vssm vstm vsw',
    'ade adp ad mad maf mag mam maq mar mas mat mau mav maw mda mdb mde mdt mdw mdz accda accdb accde accdr accdt accdu',
    'oxt'
  ].flatMap(line => line.split(' '))
)

/** How programs, scripts and shortcuts begin. */
const BEGINNINGS = [
  ...['MZ', '\x7fELF', '#!', '[Desktop Entry]', 'L\0\0\0\x01\x14\x02\0'],
  ...['\xce\xfa\xed\xfe', '\xcf\xfa\xed\xfe', '\xca\xfe\xba\xbe']
]

/**
 * It also judges the name that the file would get on disk: "x.exe." is written as "x.exe". Where the name
 * says nothing, the system goes by how the file begins.
 */
export function runsAsProgram(name: string, data?: Uint8Array): boolean {
  const written = [name.trim(), safeName(name)]
  if (written.some(it => RUNS.has(/\.([^.]+)$/.exec(it)?.[1]?.toLowerCase() ?? ''))) return true
  const isTold = !data || mimeOf(safeName(name)) !== 'application/octet-stream'
  if (isTold) return false
  const start = String.fromCharCode(...data.subarray(0, 16))
  return BEGINNINGS.some(beginning => start.startsWith(beginning))
}
