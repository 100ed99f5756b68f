/*
 * Gathers the command lists of this folder into one feature for the registry, in a fixed order,
 * and attaches the toast for returning to an instance. The commands themselves are defined in the
 * imported modules.
 */
import { attachReturnToInstanceToast } from '../../components/actions.ts'
import type { Feature } from '../../registry.ts'
import { editCommands } from './edit-commands.ts'
import { fileCommands } from './file-commands.ts'
import { objectCommands } from './object-commands.ts'
import { selectSameCommands } from './select-same.ts'
import { textCommands } from './text-commands.ts'
import { toolCommands } from './tool-commands.ts'
import { preferenceCommands, viewCommands } from './view-commands.ts'

export const feature: Feature = {
  attach: attachReturnToInstanceToast,
  commands: [
    ...editCommands,
    ...selectSameCommands,
    ...fileCommands,
    ...objectCommands,
    ...textCommands,
    ...viewCommands,
    ...toolCommands,
    ...preferenceCommands,
  ],
}
