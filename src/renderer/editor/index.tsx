/** The editor's page: `?editor&file=KEY` opens a file, `?editor&doc=NAME` a built-in document. */
export { EditorRoute as default } from './route/EditorRoute.tsx'
