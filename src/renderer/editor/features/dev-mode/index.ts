import type { EditorCommand } from '../../commands/index.ts'
import { statusTargets } from '../../commands/status-targets.ts'
import type { EditorController } from '../../controller/controller.ts'
import { answerForModes } from '../../controller/modes.ts'
import type { Feature } from '../../registry.ts'
import { attachDevMode } from './attach.ts'
import { DevRightPanel } from './inspect/DevRightPanel.tsx'
import { DevLeftPanel } from './left/DevLeftPanel.tsx'
import { Measurements } from './Measurements.tsx'
import { CanvasNotes } from './notes/CanvasNotes.tsx'
import { FocusBar } from './review/FocusBar.tsx'
import { markDesigns, statusOfTargets } from './review/mark.ts'
import { ReadyForDev } from './review/ReadyView.tsx'
import { StatusMenu } from './review/StatusMenu.tsx'
import { closeFocus, mayMark } from './state.ts'

answerForModes({ closeFocus })

const marks = (ed: EditorController) => mayMark(ed) && statusTargets(ed).length > 0
const isReady = (ed: EditorController) => statusOfTargets(ed, statusTargets(ed)) === 'BUILD'

const statusCommands: readonly EditorCommand[] = [
  {
    id: 'object.mark-ready-for-dev',
    label: 'Mark as ready for dev',
    enabled: marks,
    checked: (ed) => marks(ed) && isReady(ed),
    run: (ed) => markDesigns(ed, statusTargets(ed), isReady(ed) ? null : 'BUILD'),
  },
]

/** The editor for developers: everything can be read, nothing be broken. */
export const feature: Feature = {
  places: {
    'left.dev': DevLeftPanel,
    'right.dev': DevRightPanel,
    'canvas.dev-measurements': Measurements,
    'view.focus-bar': FocusBar,
    'view.ready-for-dev': ReadyForDev,
    'over.dev-status': StatusMenu,
    'over.annotations': CanvasNotes,
  },
  commands: statusCommands,
  attach: attachDevMode,
}
