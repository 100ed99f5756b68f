import frame from './frame.js?raw'
import { members } from './members.ts'

/** Script that creates the object `vuzir` inside a plugin's virtual machine. It runs before the plugin's own code. */
export const interfaceScript = `globalThis.__members = ${JSON.stringify(members)}
${frame}`
