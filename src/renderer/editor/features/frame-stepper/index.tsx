import { useMemo } from 'react'
import { IconButton, Toolbar, useT } from '../../../design/index.ts'
import { frameAround, frameBeside, framesIn } from '../../controller/frames.ts'
import { useCurrentPage, useEditor, useEngineSelection } from '../../controller/hooks.ts'
import type { Feature } from '../../registry.ts'
import './frame-stepper.css'

/** Steps through the frames of the page that is inspected. */
export function FrameStepper() {
  const t = useT()
  const ed = useEditor()
  const page = useCurrentPage(ed.store)
  const selection = useEngineSelection(ed.store)
  const frames = useMemo(() => (ed.engine.destroyed ? [] : framesIn(ed, page)), [ed, page, selection])
  if (frames.length === 0) return null
  const [first] = selection.refs
  const at = frameAround(ed, frames, first)
  const go = (step: 1 | -1) => {
    const next = frameBeside(ed, frames, first, step)
    if (!next) return
    ed.engine.setSelection([next.guid])
    ed.engine.command('ZOOM_TO_SELECTION')
    ed.focusCanvas()
  }
  const alone = frames.length === 1 && at === 0
  return (
    <Toolbar secondary label={t('Frames')} className="frame-stepper">
      <IconButton
        icon="24.chevron.left"
        label={t('Previous frame')}
        disabled={alone}
        onClick={() => go(-1)}
      />
      <span>{`${at < 0 ? '–' : at + 1} / ${frames.length}`}</span>
      <IconButton icon="24.chevron.right" label={t('Next frame')} disabled={alone} onClick={() => go(1)} />
    </Toolbar>
  )
}

export const feature: Feature = { places: { 'tool.frame-stepper': FrameStepper } }
