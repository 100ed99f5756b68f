import { createSandbox } from '../sandbox.ts'
import runtime from './runtime.js?raw'

/** What `codeConnectSnippets` needs to run published templates. */
export const templates = { createSandbox, runtime }
