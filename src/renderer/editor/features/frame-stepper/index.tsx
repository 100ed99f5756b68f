/*
 * Steps through a page's top-level frames with two buttons and shows the current position, for
 * example "2 / 5". The position is worked out from the first selected layer on each render and
 * isn't stored, so a click only has to change the engine's selection and the counter follows. The
 * feature at the end puts the toolbar into the slot `tool.frame-stepper`.
 */
import { useMemo } from 'react'
import { isDesign } from '../../../../shared/document/layer-kinds.ts'
import { IconButton, Toolbar, useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { topLevelLayerOf } from '../../controller/geometry.ts'
import { useCurrentPage, useEditor, useEngineSelection } from '../../controller/hooks.ts'
import type { Feature } from '../../registry.ts'
import './frame-stepper.css'

/** Returns the frames and sections directly on a page, frontmost first. */
function topLevelFrameIdsOf({ engine }: EditorController, pageId: string): string[] {
  if (engine.destroyed) return []
  const children = engine.readNode(pageId, { fields: [], childIds: true })?.childIds ?? []
  return engine
    .readNodes(children, { fields: ['resizeToFit'] })
    .filter(isDesign)
    .map(({ guid }) => guid)
    .reverse()
}

/** Toolbar in Dev Mode with buttons that select the previous or next frame on the page. */
function FrameNavigator() {
  const t = useT()
  const ed = useEditor()
  const page = useCurrentPage(ed.store)
  const selection = useEngineSelection(ed.store)
  // The selection isn't an input of the list. It is a dependency so that the frames are read again
  // whenever it changes, because nothing else here would notice frames that were added, removed or
  // reordered on the same page.
  const frames = useMemo(() => topLevelFrameIdsOf(ed, page), [ed, page, selection])
  if (frames.length === 0) return null
  const [first] = selection.refs
  const top = first === undefined ? null : topLevelLayerOf(ed, first)
  const at = top ? frames.indexOf(top.guid) : -1
  const go = (step: 1 | -1) => {
    // Without a current frame, `at` is -1. "Next" then gives (-1 + 1 + 5) % 5 = 0, the first of
    // five frames. "Previous" has to start from 0 to reach (0 - 1 + 5) % 5 = 4, the last one; from
    // -1 it would skip to index 3.
    const from = at < 0 && step < 0 ? 0 : at
    const next = frames[(from + step + frames.length) % frames.length]
    if (!next) return
    ed.engine.setSelection([next])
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

export const feature: Feature = { places: { 'tool.frame-stepper': FrameNavigator } }
