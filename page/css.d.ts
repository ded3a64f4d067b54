// Style sheets are imported for their effect on the page; the build bundles them.
declare module '*.css'
