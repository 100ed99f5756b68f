import { offerReturnToInstance } from '../../components/actions.ts'
import type { Feature } from '../../registry.ts'
import { editCommands } from './edit.ts'
import { fileCommands } from './file.ts'
import { objectCommands } from './object.ts'
import { selectSameCommands } from './select-same.ts'
import { textCommands } from './text.ts'
import { toolCommands } from './tools.ts'
import { preferenceCommands, viewCommands } from './view.ts'

export const feature: Feature = {
  attach: offerReturnToInstance,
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
