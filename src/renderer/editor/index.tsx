/** The editor's page. `?editor&file=KEY` opens a file, `?editor&doc=NAME` opens a built-in document. */
import './route/load-ahead.ts'

export { EditorRoute as default } from './route/EditorRoute.tsx'
