import { useSyncExternalStore } from 'react'
import type { TimelineModel } from '../../../../../shared/motion/timeline-model.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import type { MotionUi } from '../../../controller/ui-state.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'

/**
 * Returns the timeline of the selected design. If no design is selected, returns the timeline that was shown last, or
 * null if there is none.
 */
export function useTimelineModel(): TimelineModel | null {
  const host = motionHostOf(useEditor())
  return useSyncExternalStore(host.subscribe, host.getModel)
}

export function useMotionUiState(): MotionUi {
  const host = motionHostOf(useEditor())
  return useUi((ui) => ui.motion) ?? host.ui
}
