import { createContext, type ReactNode, useContext, useEffect, useMemo, useReducer } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { type KeyframeField, keyframeFieldKey } from '../../../../shared/motion/keyframe-fields.ts'
import { cx } from '../../../design/cx.ts'
import { tooltipProps, useT } from '../../../design/index.ts'
import { useEditor, useTopics, useUi } from '../../controller/hooks.ts'
import { idsOf } from '../mixed.ts'
import { MOTION_UI_DEFAULT, readKeyframeStates, toggleKeyframe } from './keyframe-commands.ts'
import { combineKeyframeStates, type FieldStates, type KeyframeState } from './keyframe-states.ts'

export interface MotionStates {
  refs: readonly string[]
  states: FieldStates
  /** Position of the playhead in microseconds. */
  timeUs: number
  /** Whether changing a value creates a keyframe automatically. */
  auto: boolean
}

const MotionStatesContext = createContext<MotionStates | null>(null)
/** Returns the keyframe states of the selected layers. Returns null outside the motion mode. */
export const useMotionStates = (): MotionStates | null => useContext(MotionStatesContext)

function useMotionFieldStates(nodes: readonly NodeRecord[]): MotionStates {
  const ed = useEditor()
  const { timeUs, autoKeyframe: auto } = useUi((ui) => ui.motion ?? MOTION_UI_DEFAULT)
  const version = useTopics(ed.store, 'selection', 'structure', 'undo')
  const [changes, changed] = useReducer((count: number) => count + 1, 0)
  useEffect(() => ed.engine.on('MOTION_CHANGED', changed), [ed])
  return useMemo(() => {
    const refs = idsOf(nodes)
    const fresh = version + changes >= 0
    return { refs, states: fresh ? readKeyframeStates(ed, refs) : {}, timeUs, auto }
  }, [ed, nodes, timeUs, auto, version, changes])
}

/** Provides the keyframe states of the selected layers to the fields inside, which read them with `useMotionStates`. */
export function MotionStatesProvider({
  nodes,
  children,
}: {
  nodes: readonly NodeRecord[]
  children: ReactNode
}) {
  const { engine } = useEditor()
  const states = useMotionFieldStates(nodes)
  // a timeline doesn't animate the frame that it belongs to, so the fields of this frame have no keyframe buttons
  const areDesigns = useMemo(
    () => nodes.every(({ guid }) => engine.motionTimeline(guid)?.root === guid),
    [engine, nodes],
  )
  return <MotionStatesContext value={areDesigns ? null : states}>{children}</MotionStatesContext>
}

interface MotionFieldProps {
  /** Name of an animated property, or a field of a paint or an effect. */
  field: string | KeyframeField
  /**
   * Name of the same property for a single axis, for example the x position. If this axis has separate keyframes, the
   * button shows and edits them instead of the keyframes of `field`.
   */
  axis?: string
  disabled?: boolean
  className?: string
  children: ReactNode
}

const propertyField = (name: string): KeyframeField => ({ type: 'PROPERTY', name })

/** Adds a keyframe button to a field while the motion mode is on. */
export function AnimatableField({ field, axis, disabled = false, className, children }: MotionFieldProps) {
  const ed = useEditor()
  const motion = useMotionStates()
  if (!motion) return <>{children}</>
  const { refs, states, timeUs, auto } = motion
  const alone = axis !== undefined && combineKeyframeStates(states, refs, axis).state !== 'none'
  const shown = alone ? propertyField(axis) : typeof field === 'string' ? propertyField(field) : field
  const key = keyframeFieldKey(shown)
  const { state, keyframes } = combineKeyframeStates(states, refs, key)
  return (
    <span className={cx('motion-field', className)} data-field={key} data-state={state}>
      {children}
      <KeyframeButton
        state={state}
        auto={auto}
        disabled={disabled}
        onClick={() => toggleKeyframe(ed, refs, shown, state, keyframes, timeUs)}
      />
    </span>
  )
}

interface KeyframeDiamondProps {
  state: KeyframeState
  onClick: () => void
  disabled?: boolean
  auto?: boolean
  /** Whether the button is next to other content. Otherwise it covers the end of a field. */
  bare?: boolean
}

export function KeyframeButton({ state, onClick, disabled, auto, bare }: KeyframeDiamondProps) {
  const t = useT()
  const label = state === 'keyframe' ? t('Remove keyframe') : t('Add keyframe')
  return (
    <button
      type="button"
      className="keyframe-diamond"
      data-state={state}
      data-auto={auto ? '' : undefined}
      data-bare={bare ? '' : undefined}
      aria-label={label}
      aria-pressed={state === 'keyframe'}
      disabled={disabled}
      onClick={onClick}
      {...tooltipProps(label)}
    />
  )
}
