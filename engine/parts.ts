/**
 * Installs all parts of the engine in `hooks`. Each part exports a function for this, such as `installLayout(hooks)`.
 * Importing this file makes the engine complete.
 */
import { clipboardCalls } from './calls/clipboard.ts'
import { overlayCalls } from './calls/overlays.ts'
import { readCalls } from './calls/reads.ts'
import { stepCalls } from './calls/steps.ts'
import { viewCalls } from './calls/view.ts'
import { writeCalls } from './calls/writes.ts'
import { installChrome } from './chrome/index.ts'
import { arrangeCommands } from './commands/arrange.ts'
import { colorProfileCommands } from './commands/color-profile.ts'
import { defaultCommands } from './commands/default-appearance.ts'
import { historyCommands } from './commands/history.ts'
import { measurementCommands } from './commands/measurements.ts'
import { moveMeasurementsWithLayers } from './commands/moved-measurements.ts'
import { pageCommands } from './commands/pages.ts'
import { selectCommands } from './commands/select.ts'
import { structureCommands } from './commands/structure.ts'
import { guideCommands, viewCommands } from './commands/view.ts'
import { installComponents } from './components/install-components.ts'
import { installExports } from './export/index.ts'
import { hooks } from './hooks.ts'
import { installLayout } from './layout/install.ts'
import { installPainting } from './look/install.ts'
import { installMotion } from './motion/install.ts'
import { presentCalls } from './player/calls.ts'
import { installText } from './text/install-text.ts'
import { installVectorFeatures } from './vector/index.ts'

// first, as all other parts read and write layers through components
installComponents(hooks)
installLayout(hooks)
Object.assign(
  hooks.calls,
  readCalls,
  writeCalls,
  stepCalls,
  viewCalls,
  clipboardCalls,
  overlayCalls,
  presentCalls,
)
Object.assign(
  hooks.commands,
  historyCommands,
  selectCommands,
  structureCommands,
  arrangeCommands,
  pageCommands,
  viewCommands,
  guideCommands,
  measurementCommands,
  defaultCommands,
  colorProfileCommands,
)
installPainting(hooks)
installExports(hooks)
installVectorFeatures(hooks)
installText(hooks)
// wraps functions of the parts above, so it must come after them
installMotion(hooks)
const { beforeStepLayout } = hooks
hooks.beforeStepLayout = (write, written) => {
  beforeStepLayout(write, written)
  moveMeasurementsWithLayers(write, written)
}
// last: sorts everything that is drawn over the page
installChrome(hooks)

export { hooks }
