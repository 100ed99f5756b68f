/*
 * Replaces the Design tab's sections with an easing page while an easing is selected in the
 * timeline. The easing comes either from selected segments or from a whole animation, and segments
 * take precedence; both are brought into one shape, so the page doesn't know which it edits.
 * Changes travel back through one handler that groups them into undo steps and then writes to the
 * segments or the animation. Hovering a preset only changes what the page shows, and nothing is
 * written until one is picked. A variable can take the place of an easing throughout, in which
 * case the curve can't be edited.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import {
  DEFAULT_KEYFRAME_EASING,
  EASING_LABELS,
  type Easing,
  formatCustomEasing,
  isEasing,
  isSpringEasing,
  MOTION_EASING_TYPES,
  SPRING_TYPES,
} from '../../../../../shared/motion/easing.ts'
import type { AnimationClip, TimelineModel } from '../../../../../shared/motion/timeline-model.ts'
import {
  Button,
  IconButton,
  Popover,
  PropertyGrid,
  PropertyRow,
  Tabs,
  TextInput,
  useT,
} from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { isTimelineShown } from '../../../controller/ui-state.ts'
import { CurveEditor } from '../../../easing/CurveEditor.tsx'
import {
  convertEasing,
  curvePath,
  GRAPH_PX,
  parseEasingText,
  progressToX,
  valueToY,
} from '../../../easing/curve.ts'
import { SelectionHeader } from '../../../panel/header/SelectionHeader.tsx'
import { idsOf } from '../../../panel/mixed.ts'
import type { SectionProps } from '../../../panel/places.ts'
import { BoundVariablePill } from '../../../panel/variables/pills.tsx'
import { VariableList } from '../../../panel/variables/VariableList.tsx'
import { editAnimation } from '../../../timeline/animation-styles.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'
import { createVariableInFirstCollection } from '../../../variables/variables.ts'
import { AudioSection } from './AudioSection.tsx'
import { useMotionUiState, useTimelineModel } from './motion-hooks.ts'
import './motion.css'

/**
 * Stands in for an easing when a variable is to be bound. The key `variable` is what tells the two
 * apart in `editClipEasing`.
 */
type EasingVariableRef = { variable: string }
/**
 * `commit` is false for the steps of a change that is still going on, and true for the one that
 * completes the undo step.
 */
type ChangeEasing = (easing: Easing | EasingVariableRef, commit: boolean) => void

interface Segment {
  /**
   * The id of the keyframe at the segment's end, which is also the id that `MOTION_SET_EASING`
   * receives.
   */
  id: string
  node: string
  startUs: number
  endUs: number
  easing: Easing
  /**
   * The id of the bound variable. The key is left out if there is none.
   */
  variable?: string
}

/**
 * Returns the segments that are selected in the timeline, from top to bottom. A segment is the part between two
 * keyframes; its easing is stored in the second one. Segments of layers that aren't selected are left out.
 */
function selectedSegmentsOf(
  model: TimelineModel | null,
  selectedIds: readonly string[],
  layerIds: readonly string[],
): Segment[] {
  if (!model || !selectedIds.length) return []
  return model.layers
    .filter(({ node }) => layerIds.includes(node))
    .flatMap(({ node, tracks }) =>
      tracks.flatMap(({ keyframes }) =>
        keyframes.flatMap((key, i) => {
          // A track's first keyframe has no predecessor and gives no segment, even if it is
          // selected. With keyframes at 0, 500,000 and 800,000 and all three selected, the result
          // is 0 to 500,000 and 500,000 to 800,000. This relies on the keyframes being in order of
          // time.
          const before = keyframes[i - 1]
          if (!before || !selectedIds.includes(key.id)) return []
          return {
            id: key.id,
            node,
            startUs: before.timeUs,
            endUs: key.timeUs,
            easing: key.easing,
            ...(key.easingVariable && { variable: key.easingVariable }),
          }
        }),
      ),
    )
}

/**
 * Returns the playhead's position within a segment from 0 to 1, or null if it lies outside. From
 * 200,000 to 600,000, a playhead at 300,000 gives 0.25. Requiring the end to be after the start
 * also prevents a division by zero.
 */
const progressAt = (timeUs: number, startUs: number, endUs: number) =>
  endUs > startUs && timeUs >= startUs && timeUs <= endUs ? (timeUs - startUs) / (endUs - startUs) : null

/**
 * Shows a page for editing the easing that is selected in the timeline. Without a selected easing, shows the normal
 * sections of the Design tab (`children`).
 */
export function EasingPageOrSections({ nodes, children, ...rest }: SectionProps & { children?: ReactNode }) {
  // The check has a component of its own, so that the timeline's model and state are only
  // subscribed to while the timeline is shown.
  const isTimeline = useUi(isTimelineShown)
  return isTimeline ? (
    <SelectedEasingOrSections nodes={nodes} {...rest}>
      {children}
    </SelectedEasingOrSections>
  ) : (
    children
  )
}

function SelectedEasingOrSections({ nodes, children }: SectionProps & { children?: ReactNode }) {
  const ed = useEditor()
  const host = motionHostOf(ed)
  const model = useTimelineModel()
  const { selectedSegments = [], clipEasing, timeUs } = useMotionUiState()
  const isMotion = useUi((ui) => ui.mode === 'motion')
  const refs = idsOf(nodes)
  const segments = selectedSegmentsOf(model, selectedSegments, refs)
  // Only show the easing of a whole animation in motion mode. It is opened from the list of animations, which doesn't
  // exist in other modes.
  const layer = isMotion && refs.length === 1 ? model?.layers.find(({ node }) => node === refs[0]) : undefined
  // Undefined unless exactly one layer is selected in motion mode, so a leftover `clipEasing` has
  // no effect elsewhere.
  const clip = layer?.clips.find(({ id }) => id === clipEasing)

  // Writes to all selected segments at once, or to the animation if there are none.
  // `editClipEasing` is only declared below, which works because this callback runs after
  // rendering, when the constant has its value.
  const write = useEasingChangeHandler((easing) => {
    if (segments.length) host.run('MOTION_SET_EASING', { ids: segments.map(({ id }) => id), easing })
    else if (clip) editClipEasing(clip, easing)
  })
  // A variable is stored under the clip's `variables`, a plain easing in its `easing` field.
  const editClipEasing = (one: AnimationClip, easing: Easing | EasingVariableRef) =>
    'variable' in easing
      ? editAnimation(ed, one, { variables: { easing: easing.variable } })
      : editAnimation(ed, one, { easing })

  // With several segments, the page shows the topmost one, but a change applies to all of them.
  const [first] = segments
  if (!first && !clip) return children
  // Gives an animation the same shape as a segment. An easing that isn't recognised is shown as
  // `EASE_OUT`, without changing the document. The `!` marks are justified because either `first`
  // or `clip` exists here, and `clip` implies a single layer.
  const shown = first ?? {
    easing: isEasing(clip!.easing) ? clip!.easing : ({ type: 'EASE_OUT' } as Easing),
    variable: clip!.variables?.easing,
    startUs: clip!.startUs,
    endUs: clip!.startUs + clip!.durationUs,
    node: refs[0]!,
  }
  return (
    <>
      <SelectionHeader nodes={nodes} />
      <EasingPage
        easing={shown.easing}
        variable={shown.variable}
        layer={shown.node}
        progress={progressAt(timeUs, shown.startUs, shown.endUs)}
        onChange={write}
        onBack={() => host.set(first ? { selectedSegments: [] } : { clipEasing: null })}
      />
      {isMotion && <AudioSection />}
    </>
  )
}

/**
 * Returns a function that changes the easing. A whole drag becomes one undo step, even if the page closes before the
 * drag ends.
 */
function useEasingChangeHandler(write: (easing: Easing | EasingVariableRef) => void): ChangeEasing {
  const ed = useEditor()
  // The returned function keeps its identity between renders, yet has to write to the current
  // selection. It therefore calls the latest `write` through this ref instead of the one from the
  // first render.
  const latest = useRef(write)
  latest.current = write
  // Completes an edit that is still open when the page goes away, since the final change of the
  // drag would then never arrive.
  useEffect(() => () => ed.finishEdit(), [ed])
  return useCallback(
    (easing, commit) => ed.edit('Change easing', { final: commit }, () => latest.current(easing)),
    [ed],
  )
}

interface PageProps {
  easing: Easing
  /**
   * The id of the variable bound to the easing, if there is one.
   */
  variable: string | undefined
  layer: string
  /**
   * The playhead's position on the curve from 0 to 1, or null if it is outside the time range.
   */
  progress: number | null
  onChange: ChangeEasing
  onBack: () => void
}

function EasingPage({ easing, variable, layer, progress, onChange, onBack }: PageProps) {
  const t = useT()
  const ed = useEditor()
  // The element that the presets popover is attached to. It doubles as the open state: null means
  // closed.
  const [presets, setPresets] = useState<Element | null>(null)
  // The preset under the pointer. It takes the place of the real easing in the icon, the curve and
  // the numbers, but is never written to the document.
  const [tried, setTried] = useState<Easing | null>(null)
  const shown = tried ?? easing
  // Null for easings that have no numbers to edit, which hides the text field.
  const numbers = formatCustomEasing(shown)
  // Only custom easings have a curve that can be dragged, and only while no variable is bound.
  const isCustom = shown.type.startsWith('CUSTOM')
  const name = shown.type === 'CUSTOM_SPRING' ? t('Bounce') : t('Curve')
  return (
    <section aria-label={t('Easing')}>
      <div className="easing-title">
        <IconButton icon="24.chevron.left" label={t('Back')} tooltip={false} onClick={onBack} />
        <h2>{t('Easing')}</h2>
      </div>
      <div className="easing-page">
        {variable ? (
          <BoundVariablePill
            id={variable}
            label="Easing"
            onOpen={setPresets}
            onDetach={() => onChange(easing, true)}
          />
        ) : (
          <Button
            className="easing-current"
            fullWidth
            onClick={(event) => setPresets(presets ? null : event.currentTarget)}
          >
            <EasingIcon easing={shown} />
            {t(EASING_LABELS[shown.type])}
          </Button>
        )}
        <CurveEditor
          adaptive
          easing={shown}
          editable={!variable && isCustom}
          progress={progress}
          onChange={onChange}
        />
        {numbers !== null && !variable && (
          <PropertyGrid labels>
            <PropertyRow labels={[name]}>
              <TextInput
                label={name}
                value={numbers}
                onCommit={(text) => {
                  // Text that can't be parsed is ignored. The comparison with `numbers` keeps
                  // leaving the field unchanged from creating an undo step.
                  const typed = parseEasingText(easing, text)
                  if (typed && text !== numbers) onChange(typed, true)
                }}
              />
            </PropertyRow>
          </PropertyGrid>
        )}
      </div>
      {presets && (
        <EasingPresetsPopover
          anchor={presets}
          current={easing}
          bound={variable ?? null}
          layer={layer}
          onHover={setTried}
          onPick={(next) => onChange(next, true)}
          onBind={(id) => onChange({ variable: id }, true)}
          onCreate={() => {
            let id: string | null = null
            // not final: `onChange` below applies the new variable and completes the undo step
            ed.edit('Change easing', { final: false }, () => {
              // The variable starts with the easing from the document, not with a preset that is
              // being hovered.
              id = createVariableInFirstCollection(ed, 'EASING', { kind: 'literal', value: easing })
            })
            // Applying the variable commits the edit opened above, so creating and binding are
            // undone together. If no variable was created, the open edit has to be cancelled, as
            // nothing else would end it.
            if (id) onChange({ variable: id }, true)
            else ed.cancelEdit()
          }}
          onClose={() => {
            // The popover can close while the pointer is still on a preset, and the page would
            // then keep showing that preset instead of the real easing.
            setTried(null)
            setPresets(null)
          }}
        />
      )}
    </section>
  )
}

/**
 * Column and row numbers of the icon's grid, which has 5 × 5 dots. Dividing by 4 spreads them from
 * edge to edge: with x = 2, a dot sits at half the side's length.
 */
const DOTS = [0, 1, 2, 3, 4]

/** An icon that shows an easing's curve on a grid of dots. */
function EasingIcon({ easing }: { easing: Easing }) {
  // The graph's top left corner, where progress is 0 and the value is 1. Using the curve editor's
  // own coordinates means `curvePath` can be drawn without scaling.
  const [left, top] = [progressToX(0), valueToY(1)]
  // The width is used for the height as well, so the icon is square. The view box adds 24 units on
  // each side, hence `side + 48`, which keeps dots and line ends at the edge from being cut off.
  const side = progressToX(1) - left
  return (
    <svg
      className="preset-glyph"
      viewBox={`${left - 24} ${top - 24} ${side + 48} ${side + 48}`}
      width={24}
      height={24}
      aria-hidden
    >
      {DOTS.map((x) =>
        DOTS.map((y) => (
          <circle key={`${x} ${y}`} cx={left + (x * side) / 4} cy={top + (y * side) / 4} r={GRAPH_PX / 100} />
        )),
      )}
      <path d={curvePath(easing)} />
    </svg>
  )
}

interface PresetsProps {
  anchor: Element
  /**
   * The easing from the document. A preset being hovered doesn't affect it, so conversions always
   * start from the same easing.
   */
  current: Easing
  bound: string | null
  layer: string
  /**
   * Called with null when no preset is hovered any more, which brings back the real easing.
   */
  onHover: (easing: Easing | null) => void
  onPick: (easing: Easing) => void
  onBind: (variable: string) => void
  /** Called to create a variable with the current easing and apply it. */
  onCreate: () => void
  onClose: () => void
}

function EasingPresetsPopover(props: PresetsProps) {
  const { anchor, current, bound, layer, onHover, onPick, onBind, onCreate, onClose } = props
  const t = useT()
  // Opens on the tab that holds the current choice. This is only decided when the popover is
  // mounted, so later changes of the easing don't switch the tab; the same goes for `kind` below.
  const [tab, setTab] = useState<'presets' | 'libraries'>(bound ? 'libraries' : 'presets')
  const springs = isSpringEasing(current.type)
  const [kind, setKind] = useState<'curves' | 'springs'>(springs ? 'springs' : 'curves')
  // Keeps a type if being a spring matches the chosen kind: springs under `springs`, and all other
  // types under `curves`.
  const types = MOTION_EASING_TYPES.filter((type) => SPRING_TYPES.includes(type) === (kind === 'springs'))
  return (
    <Popover
      anchor={anchor}
      placement="left-of-panel"
      offsetX={-8}
      width={264}
      label={t('Easing presets')}
      header={
        <Tabs
          label={t('Easing source')}
          value={tab}
          tabs={[
            { value: 'presets', label: t('Presets') },
            { value: 'libraries', label: t('Libraries') },
          ]}
          onChange={setTab}
        />
      }
      headerActions={
        <IconButton
          icon="24.plus.small"
          label={t('New variable')}
          onClick={() => {
            // The variable is created and applied before the popover closes.
            onCreate()
            onClose()
          }}
        />
      }
      onClose={onClose}
    >
      {tab === 'libraries' ? (
        <VariableList
          label={t('Easing variables')}
          types={['EASING']}
          scope={null}
          consumer={layer}
          current={bound}
          onPick={({ id }) => onBind(id)}
          onDone={onClose}
        />
      ) : (
        <>
          <Tabs
            className="easing-kinds"
            label={t('Kind')}
            value={kind}
            tabs={[
              { value: 'curves', label: t('Curves') },
              { value: 'springs', label: t('Springs') },
            ]}
            onChange={setKind}
          />
          <div
            className="easing-presets"
            role="listbox"
            aria-label={t('Presets')}
            onPointerLeave={() => onHover(null)}
          >
            {types.map((type) => (
              <button
                key={type}
                type="button"
                role="option"
                aria-selected={!bound && current.type === type}
                onPointerEnter={() => onHover(convertEasing(type, current))}
                onClick={() => {
                  // Ends the trial first, because `tried` would otherwise hide the picked easing.
                  // What gets picked is converted from the current easing, whereas the icons are
                  // converted from a fixed default and so look the same whatever is selected.
                  onHover(null)
                  onPick(convertEasing(type, current))
                }}
              >
                <EasingIcon easing={convertEasing(type, DEFAULT_KEYFRAME_EASING)} />
                {t(EASING_LABELS[type])}
              </button>
            ))}
          </div>
        </>
      )}
    </Popover>
  )
}
