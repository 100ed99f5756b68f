import type { NodeRecord } from '../../../../engine/index.ts'
import {
  ANIMATION_STYLES,
  builtinStylePresets,
  compileStylePresets,
  type StylePreset,
  styleDurationUs,
} from '../../../shared/motion/animation-styles.ts'
import {
  type CustomAnimationStyle,
  isAnimationStyle,
  readCustomStyle,
} from '../../../shared/motion/custom-animation-styles.ts'
import { type Easing, easingToData, isEasing } from '../../../shared/motion/easing.ts'
import type { PresetPropValue } from '../../../shared/motion/preset-tracks.ts'
import {
  DEFAULT_PRESET_EASING,
  defaultPresetDurationUs,
  findPreset,
  generatePresetAnimation,
  isPresetAllowed,
  type PresetTarget,
  presetProps,
  presetPropsToAssignments,
} from '../../../shared/motion/presets.ts'
import type { AnimationClip } from '../../../shared/motion/timeline-model.ts'
import { type EngineNodeChange, keysBetween } from '../../../shared/schema/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'
import { motionHostOf } from './motion-host.ts'

/**
 * Adds animations to layers: single ones, or a whole style that consists of several. Also manages the styles that users
 * have created in the file. Times are in microseconds.
 */

export const presetTargetOf = ({
  type,
  strokePaints,
}: Pick<NodeRecord, 'type' | 'strokePaints'>): PresetTarget => ({
  type: type ?? '',
  strokes: (strokePaints?.length ?? 0) > 0,
})

interface NewPreset {
  durationUs?: number
  easing?: Easing
  props?: Record<string, PresetPropValue>
  startUs?: number
}

/** Adds an animation to layers, at the playhead unless `startUs` is set. Returns the ids of the new animations. */
export function addAnimation(
  ed: EditorController,
  presetKey: string,
  nodeIds: readonly string[],
  settings: NewPreset = {},
) {
  const definition = findPreset(presetKey)
  if (!definition || !nodeIds.length) return []
  const host = motionHostOf(ed)
  const { easing = DEFAULT_PRESET_EASING } = settings
  const durationUs = Math.max(1, Math.round(settings.durationUs ?? defaultPresetDurationUs(definition)))
  const props = presetProps(presetKey, settings.props)
  return host.runCreateCommand('MOTION_ADD_ANIMATION', {
    nodes: nodeIds,
    preset: presetKey,
    name: definition.name,
    props: presetPropsToAssignments(props),
    startUs: Math.max(0, Math.round(settings.startUs ?? host.playhead.get().timeUs)),
    durationUs,
    easing,
    output: generatePresetAnimation(presetKey, props, durationUs, easing),
  })
}

export interface PresetPatch {
  preset?: string
  props?: Record<string, PresetPropValue>
  easing?: Easing
  durationUs?: number
  startUs?: number
  disabled?: boolean
  variables?: { delay?: string | null; duration?: string | null; easing?: string | null }
}

/** Returns the arguments for the engine's command that edits an animation. */
export function createEditAnimationArgs(clip: AnimationClip, patch: PresetPatch): Record<string, unknown> {
  const { preset = clip.preset, durationUs, startUs, easing, disabled, variables } = patch
  const isOther = preset !== clip.preset
  const props = isOther
    ? presetProps(preset, patch.props)
    : patch.props && presetProps(preset, { ...clip.props, ...patch.props })
  const used = easing ?? (isEasing(clip.easing) ? clip.easing : DEFAULT_PRESET_EASING)
  return {
    id: clip.id,
    ...(isOther && { preset, name: findPreset(preset)?.name ?? preset }),
    ...(props && {
      props: presetPropsToAssignments(props),
      output: generatePresetAnimation(preset, props, durationUs ?? clip.durationUs, used),
    }),
    ...(startUs !== undefined && { startUs: Math.max(0, Math.round(startUs)) }),
    ...(durationUs !== undefined && { durationUs: Math.max(1, Math.round(durationUs)) }),
    ...(easing && { easing }),
    ...(disabled !== undefined && { disabled }),
    ...(variables && { variables }),
  }
}

export const editAnimation = (ed: EditorController, clip: AnimationClip, patch: PresetPatch): boolean =>
  motionHostOf(ed).run('MOTION_SET_ANIMATION', createEditAnimationArgs(clip, patch))

export const removeAnimations = (ed: EditorController, ids: readonly string[]): boolean =>
  motionHostOf(ed).run('MOTION_REMOVE_ANIMATIONS', { ids })

// ---------------------------------------------------------------- styles

const INTERNAL_PAGE = '0:2'

export function listCustomStyles(ed: HasEngine): CustomAnimationStyle[] {
  const { engine } = ed
  if (engine.destroyed) return []
  const canvas = engine.readNode(INTERNAL_PAGE, { fields: ['name'], childIds: true })
  const fields = ['name', 'styleType', 'isSoftDeleted']
  const styles = engine
    .readNodes(canvas?.childIds ?? [], { fields, childIds: true, rough: true })
    .filter((node) => isAnimationStyle(node as EngineNodeChange))
  return styles.map((style) =>
    readCustomStyle(style as EngineNodeChange, engine.readNodes(style.childIds ?? []) as EngineNodeChange[]),
  )
}

function templatesOf(ed: EditorController, key: string): readonly StylePreset[] {
  const own = ANIMATION_STYLES.find((style) => style.key === key)
  return own ? builtinStylePresets(own) : (listCustomStyles(ed).find(({ id }) => id === key)?.templates ?? [])
}

/** Returns the time from the start of a style to the end of its last animation. */
const styleSpanUs = (ed: EditorController, key: string): number => styleDurationUs(templatesOf(ed, key))

/**
 * Applies an animation style to layers. `styleKey` is the key of a built-in style, or the id of one of the file's own.
 */
export function applyAnimationStyle(
  ed: EditorController,
  styleKey: string,
  nodeIds: readonly string[],
  targets: readonly PresetTarget[],
  startUs?: number,
): boolean {
  const templates = templatesOf(ed, styleKey).filter(({ preset }) => {
    const definition = findPreset(preset)
    return !definition || isPresetAllowed(definition, targets)
  })
  if (!templates.length || !nodeIds.length) return false
  const host = motionHostOf(ed)
  return host.run('MOTION_APPLY_STYLE', {
    nodes: nodeIds,
    style: styleKey,
    startUs: Math.max(0, Math.round(startUs ?? host.playhead.get().timeUs)),
    presets: compileStylePresets(templates),
  })
}

/** Detaches a style from a layer. Its animations stay, as if they had been added one by one. */
export function detachStyle(ed: EditorController, bindingId: string): boolean {
  const host = motionHostOf(ed)
  const clips = (host.getModel()?.layers ?? []).flatMap((layer) =>
    layer.clips.filter(({ style }) => style?.id === bindingId),
  )
  if (!clips.length) return false
  ed.batch('Detach animation style', () => {
    for (const { id } of clips) host.run('MOTION_SET_ANIMATION', { id, style: null })
  })
  return true
}

const applyNodeChanges = (ed: EditorController, nodeChanges: unknown[]) =>
  ed.engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges } as never, 'user')

type HasEngine = Pick<EditorController, 'engine'>

/** Creates the node for one animation of a custom style. */
export const createStyleAnimationNode = (
  { engine }: HasEngine,
  styleId: string,
  position: string,
  { preset, name, props, offsetUs, durationUs, easing }: StylePreset,
) => ({
  guid: engine.newGuid(),
  phase: 'CREATED',
  type: 'ANIMATION_PRESET_INSTANCE',
  name,
  parentIndex: { guid: styleId, position },
  backingAnimationPresetId: { assetRef: { key: preset } },
  componentPropAssignments: presetPropsToAssignments(props),
  timelineOffset: offsetUs,
  timelineDuration: durationUs,
  easingData: easingToData(easing),
})

/** Creates the nodes for the animations of a custom style. Their times are relative to the earliest one. */
function createStyleAnimationNodes(
  ed: EditorController,
  styleId: string,
  clips: readonly AnimationClip[],
): unknown[] {
  const first = clips.reduce((least, { startUs }) => Math.min(least, startUs), Number.POSITIVE_INFINITY)
  const positions = keysBetween('', null, clips.length)
  return clips.map((clip, i) => {
    const easing = isEasing(clip.easing) ? clip.easing : DEFAULT_PRESET_EASING
    return createStyleAnimationNode(ed, styleId, positions[i]!, {
      ...clip,
      offsetUs: clip.startUs - first,
      easing,
    })
  })
}

const USUAL_NAME = 'Animation style'

/** Creates the node for an empty style, with a name that no other style has. */
export function createEmptyStyleNode(ed: HasEngine) {
  const names = new Set(listCustomStyles(ed).map(({ name }) => name))
  let name = USUAL_NAME
  for (let i = 2; names.has(name); i++) name = `${USUAL_NAME} ${i}`
  const { engine } = ed
  const canvas = engine.readNode(INTERNAL_PAGE, { fields: ['name'], childIds: true })
  const last = canvas?.childIds?.at(-1)
  const low = last ? engine.readNode(last, { fields: ['parentIndex'] })?.parentIndex?.position : ''
  return {
    guid: engine.newGuid(),
    phase: 'CREATED',
    type: 'ROUNDED_RECTANGLE',
    name,
    styleType: 'ANIMATION',
    parentIndex: { guid: INTERNAL_PAGE, position: keysBetween(low ?? '', null, 1)[0] },
    size: { x: 100, y: 100 },
    visible: false,
  }
}

/** Creates a style from the animations of a layer. Returns its id. */
export function createCustomStyle(ed: EditorController, clips: readonly AnimationClip[]): string {
  const style = createEmptyStyleNode(ed)
  const { guid } = style
  ed.batch(
    'Create animation style',
    () => void applyNodeChanges(ed, [style, ...createStyleAnimationNodes(ed, guid, clips)]),
  )
  return guid
}

export function updateCustomStyle(ed: EditorController, id: string, clips: readonly AnimationClip[]) {
  const old = listCustomStyles(ed).find((style) => style.id === id)
  if (!old) return
  const gone = old.templates.map((entry) => ({ guid: entry.id, phase: 'REMOVED' }))
  ed.batch(
    'Update animation style',
    () => void applyNodeChanges(ed, [...gone, ...createStyleAnimationNodes(ed, id, clips)]),
  )
}

/** Replaces the animations of a custom style. Their times must already be relative to the start of the style. */
export function replaceStyleAnimations(ed: EditorController, id: string, presets: readonly StylePreset[]) {
  const gone = listCustomStyles(ed).find((style) => style.id === id)?.templates ?? []
  const positions = keysBetween('', null, presets.length)
  const entries = presets.map((template, i) => createStyleAnimationNode(ed, id, positions[i]!, template))
  ed.batch(
    'Update animation style',
    () =>
      void applyNodeChanges(ed, [...gone.map((entry) => ({ guid: entry.id, phase: 'REMOVED' })), ...entries]),
  )
}

/**
 * Deletes a custom style. Layers keep the animations that they have from it, and other files keep their copies of the
 * style.
 */
export function removeCustomStyle(ed: EditorController, id: string) {
  ed.batch('Delete animation style', () => void applyNodeChanges(ed, [{ guid: id, isSoftDeleted: true }]))
}

// ---------------------------------------------------------------- previewing a style

/**
 * Plays a style on layers while the user is looking at it in a list. This adds nothing to the undo history, and other
 * people don't see it.
 */
class StylePreview {
  #frame = 0
  #running = false

  constructor(readonly ed: EditorController) {}

  start(styleKey: string, nodeIds: readonly string[], targets: readonly PresetTarget[]): boolean {
    this.stop()
    const { ed } = this
    const host = motionHostOf(ed)
    if (!nodeIds.length || ed.engine.destroyed || host.ui.playing) return false
    ed.finishEdit()
    const span = styleSpanUs(ed, styleKey)
    const { timeUs } = host.playhead.get()
    if (ed.engine.txnBegin('Preview animation style') !== 0) return false
    if (!applyAnimationStyle(ed, styleKey, nodeIds, targets, timeUs)) {
      ed.engine.txnCancel()
      return false
    }
    this.#running = true
    const started = performance.now()
    const show = () => {
      const elapsed = Math.max(0, (performance.now() - started) * 1000)
      host.preview(timeUs + Math.min(span, elapsed))
      if (elapsed < span) this.#frame = requestAnimationFrame(show)
    }
    show()
    return true
  }

  stop = (): void => {
    cancelAnimationFrame(this.#frame)
    if (!this.#running) return
    this.#running = false
    const { engine } = this.ed
    if (engine.destroyed) return
    engine.txnCancel()
    const host = motionHostOf(this.ed)
    host.preview(host.playhead.get().timeUs)
  }

  dispose() {
    this.stop()
  }
}

export const stylePreviewOf = perFileService((ed: EditorController) => new StylePreview(ed))
