import { createSandbox } from '../sandbox.ts'
import runtime from './runtime.js?raw'

/** The sandbox and the runtime script that `createCodeConnectSnippets` needs to run published code templates. */
export const templates = { createSandbox, runtime }
