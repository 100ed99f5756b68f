/*
 * Finds the animations of a layer and presents them as a timing list and as generated code. The
 * hook resolves the motion and limits it to the layer's subtree; the tab takes such a result and
 * doesn't handle the case without animations itself. The chosen format is local state, and
 * changing it generates the code again. The timeline button goes through the UI state and then
 * updates the engine.
 */
import { useMemo, useState } from 'react'
import type { CodeSection } from '../../../../../shared/dev/inspection.ts'
import { generateMotionCode, type MotionFormat } from '../../../../../shared/dev/motion/code.ts'
import { filterMotionToSubtree, type ResolvedMotion } from '../../../../../shared/dev/motion/groups.ts'
import { timingRows } from '../../../../../shared/dev/motion/rows.ts'
import { splitCodeLines } from '../../../../../shared/dev/panel/code.ts'
import type { UnitSettings } from '../../../../../shared/dev/units.ts'
import { PLAYBACK_LABELS } from '../../../../../shared/motion/keyframe-fields.ts'
import { Button, PanelSection, SegmentedControl, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { applyModeToEngine } from '../../../controller/modes.ts'
import { CodeSections } from '../code/CodeSections.tsx'
import { useViewerDoc } from '../viewer-doc.ts'
import './motion.css'

/** Returns the animations of a layer and its descendants, or null if there are none. */
export function useLayerMotion(id: string | null): ResolvedMotion | null {
  const { engine } = useEditor()
  const doc = useViewerDoc()
  return useMemo(() => {
    // Render can still happen after the engine has been destroyed, and it must not be called then.
    if (id === null || engine.destroyed) return null
    // Check the timeline first, because the engine caches it and most designs have no animation.
    const timeline = engine.motionTimeline(id)
    // A missing timeline and one without layers both end here with null, so the motion isn't
    // resolved for them.
    const motion = timeline?.layers.length ? engine.motionResolved(id) : null
    // The resolved motion can include layers outside the requested subtree. The parent lookup lets
    // the filter tell which layers belong to it.
    return motion && filterMotionToSubtree(motion, id, (layer) => doc.parentOf(layer))
  }, [engine, doc, id])
}

/**
 * The options of the format control, in display order. A format needs an entry here before it can
 * be selected, because the tab looks up its label and language in this list.
 */
const FORMATS: readonly { value: MotionFormat; label: string; language: CodeSection['language'] }[] = [
  { value: 'css', label: 'CSS', language: 'css' },
  { value: 'react', label: 'React', language: 'html' },
  { value: 'json', label: 'JSON', language: 'html' },
]
const MAX_VISIBLE_LINES = 40

/** Shows the timing of animations, and their code. */
export function MotionTab({ motion, units }: { motion: ResolvedMotion; units: UnitSettings }) {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  const [format, setFormat] = useState<MotionFormat>('css')
  // The generator receives the text layers as a separate set of ids, because their type is looked
  // up in the document and not in the motion.
  const code = useMemo(() => {
    const texts = motion.layers
      .filter(({ node }) => doc.geometryOf(node)?.type === 'TEXT')
      .map(({ node }) => node)
    return generateMotionCode(format, { resolved: motion, texts: new Set(texts) }, units)
  }, [doc, motion, format, units])
  // The lookup always succeeds: the initial format is in the list, and the control only offers
  // values from it.
  const { label, language } = FORMATS.find(({ value }) => value === format)!
  const section = {
    name: label,
    language,
    lines: splitCodeLines(code),
    collapseAfterIndex: MAX_VISIBLE_LINES,
  }
  // Set the flag before applying the mode. `applyModeToEngine` receives only the controller, so
  // the new state has to be there already.
  const show = () => {
    ed.ui.set({ devTimeline: true })
    applyModeToEngine(ed)
  }
  // Durations are stored in microseconds, so 1,500,000 is shown as 1500 ms. Each timing row
  // produces two sibling elements in one array, and the "name" prefix keeps their keys different.
  return (
    <>
      <div className="dev-motion-open">
        <Button fullWidth onClick={show}>
          {t('Show in timeline view')}
        </Button>
      </div>
      <PanelSection title={t('Timing')}>
        <dl className="dev-timing">
          <dt>{t('Duration')}</dt>
          <dd>
            {Math.round(motion.durationUs / 1000)} ms · {t(PLAYBACK_LABELS[motion.playback])}
          </dd>
          {timingRows(motion).map((row, i) => [
            <dt key={`name ${i}`}>{row.label}</dt>,
            <dd key={i}>
              {row.time} · {row.easing}
              <small>{row.values}</small>
            </dd>,
          ])}
        </dl>
      </PanelSection>
      <PanelSection
        title={t('Code')}
        actions={
          <SegmentedControl
            label={t('Code format')}
            value={format}
            options={FORMATS.map(({ value, label }) => ({ value, label }))}
            onChange={setFormat}
          />
        }
      >
        <CodeSections layer={format} sections={[section]} />
      </PanelSection>
    </>
  )
}
