// Commands that comment, mark, draw, measure and attach.
import './tools/commands'
import { later } from '../core/commands'
import './review/commands'

later([
  {
    id: 'comment-sound',
    label: 'Sound comment',
    icon: 'mic',
    tab: 'Comment',
    tip: 'Record a spoken comment (or use a sound file) and put it on the page. Double-click it to play it.',
    kw: 'audio voice record microphone'
  },
  {
    id: 'attach-add',
    label: 'Attach files',
    icon: 'paperclip',
    tab: 'Edit',
    tip: 'Keep other files inside this PDF (they travel with it).'
  },
  {
    id: 'attach-save-all',
    label: 'Save all attached files',
    icon: 'folder-down',
    tab: 'Edit',
    tip: 'Save every file kept inside this PDF into a folder.',
    kw: 'extract attachments portfolio export'
  },
  {
    id: 'portfolio-make',
    label: 'Bundle files into a PDF',
    icon: 'package',
    tab: 'Convert',
    tip: 'Keep files of any kind (spreadsheets, pictures, other PDFs) inside one PDF with a cover page: a portfolio.',
    kw: 'portfolio package bundle binder',
    needsDoc: false
  },
  {
    id: 'media-add',
    label: 'Video or sound',
    icon: 'clapperboard',
    tab: 'Edit',
    tip: 'Put a video (MP4, WebM) or a sound (MP3, WAV, M4A) on the page. It shows a frame of the video and plays on the page when clicked, in Vellumora and in Adobe Acrobat and Reader.',
    kw: 'video movie audio sound music clip multimedia rich media mp4 mp3 embed'
  }
])
