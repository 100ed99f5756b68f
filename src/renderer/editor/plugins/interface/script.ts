import frame from './frame.js?raw'
import { members } from './members.ts'

/** Gives a machine the object `vuzir`; it runs after the bridge and before a plugin's code. */
export const interfaceScript = `globalThis.__members = ${JSON.stringify(members)}
${frame}`
