import { app } from '../../core/app'

/** False for a form that builds its own pages (XFA): the file's only page asks for another program. */
export const hasOwnText = () => !app.doc?.xfa?.show
