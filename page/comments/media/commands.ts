// Commands that put sounds and videos on a page.
import { app } from '../../core/app'
import { defs } from '../../core/commands'
import { registerDialog } from '../../core/dialogs'
import { lazy } from '../../core/lazy'

// The dialog goes by this name, and its module is reached through a dynamic import, so registering
// it needs no static import of the recording code.
registerDialog(
  'sound-record',
  lazy(async () => (await import('./sound-dialog')).SoundDialog)
)

defs([
  {
    id: 'comment-sound',
    label: 'Sound comment',
    icon: 'mic',
    tab: 'Comment',
    tip: 'Record a spoken comment (or use a sound file) and put it on the page. Double-click it to play it.',
    kw: 'audio voice record microphone',
    act: 'annotate',
    filePages: 'edit',
    // The import is inside `run`, so defining the command doesn't load the code for recording and
    // decoding.
    run: async () => (await import('./sound')).recordSoundComment(app.doc!)
  },
  {
    id: 'media-add',
    label: 'Video or sound',
    icon: 'clapperboard',
    tab: 'Edit',
    tip: 'Put a video (MP4, WebM) or a sound (MP3, WAV, M4A) on the page. It shows a frame of the video and plays on the page when clicked, in Vellumora and in Adobe Acrobat and Reader.',
    kw: 'video movie audio sound music clip multimedia rich media mp4 mp3 embed',
    act: 'annotate',
    filePages: 'edit',
    // Imported on running, as above. Cancelling the file dialog ends the command without a change.
    run: async () => (await import('./clip-adding')).addClipFromFile(app.doc!)
  }
])
