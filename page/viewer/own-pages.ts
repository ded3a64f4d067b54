import { app } from '../core/app'

/**
 * False for a form that builds its own pages (XFA): the file's only page, which asks for another program,
 * is out of sight then, and the form has a view of its own.
 */
export const showsOwnPages = () => !app.doc?.xfa?.show
