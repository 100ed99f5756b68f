/*
 * Builds a list of commands for the selected layers, from grouping and auto layout to components,
 * alignment and boolean operations. Data flows one way: the chosen layers are read from the
 * editor, simple tests on them decide whether a command is enabled, and running it sends a named
 * command to the engine or sets properties on the editor. Helper functions produce the families of
 * commands that differ in a direction or name. Nothing is cached between calls, so a check
 * reflects the selection at the time it's called.
 */
import type { CommandName } from '../../../../../engine/index.ts'
import {
  canBeOpenPath,
  isComponent,
  isComponentSet,
  isGroup,
  isInstance,
  isInstantiable,
  isPlainFrame,
  isShape,
} from '../../../../shared/document/kinds.ts'
import { ALIGN_POINTS_COMMAND } from '../../../../shared/look/constants.ts'
import {
  type Chosen,
  chosen,
  engineAllows,
  engineCommand,
  mayDraw,
  runEngine,
  several,
  some,
} from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import { canPushChanges, goToMainComponent } from '../../components/actions.ts'
import type { EditorController } from '../../controller/controller.ts'
import { loadPathfinderOptions } from '../../controller/pathfinder.ts'
import { hasExplicitModes, resetModes } from '../../variables/binding.ts'
import { addLayout, canSetThumbnail, otherLayers } from './frames.ts'

/**
 * The test is fixed when the command is defined, and the editor is supplied on each call. An empty
 * selection gives false, because some() finds no match.
 */
const anySelected = (test: (layer: Chosen) => boolean) => (ed: EditorController) => chosen(ed).some(test)
/**
 * `some` is the imported check for a selection, not the array method. It's needed since every()
 * would accept an empty list.
 */
const everySelected = (test: (layer: Chosen) => boolean) => (ed: EditorController) =>
  some(ed) && chosen(ed).every(test)

/**
 * Used where the number of usable layers matters, since derived ones would make the count too
 * high.
 */
const selectedOutsideInstances = (ed: EditorController) => chosen(ed).filter((layer) => !layer.derived)
/**
 * Passes for a mixed selection too, as long as one layer isn't derived.
 */
const hasLayerOutsideInstances = anySelected((layer) => !layer.derived)

/** Whether the selection can be converted or wrapped. Variants can't, because they have to stay in their set. */
const canConvert = (ed: EditorController) =>
  hasLayerOutsideInstances(ed) && !chosen(ed).some(({ inSet }) => inSet)

/**
 * Returns whether at least `least` layers are selected that can be arranged, because at least one of them isn't placed
 * by auto layout.
 */
const canArrange = (least: number) => (ed: EditorController) => {
  // Without several layers the list is empty and the length test below fails. Derived layers are
  // removed before counting: of four selected layers with two derived, two are left, enough for
  // tidying up but not for distributing, which needs three.
  const layers = several(ed) ? selectedOutsideInstances(ed) : []
  // It takes just one layer without a flow. Three layers of which two have a flow still pass
  // canArrange(3), because those two count towards the length.
  return layers.length >= least && layers.some(({ flow }) => !flow)
}

/**
 * Whether the selection can be combined with a boolean operation. Existing boolean groups can change their operation.
 */
const canCombine = (ed: EditorController) =>
  (several(ed) && selectedOutsideInstances(ed).length > 1 && canConvert(ed)) ||
  everySelected(({ type }) => type === 'BOOLEAN_OPERATION')(ed)

/** Whether a selected layer has an outline that can be simplified or offset. */
const hasOutline = anySelected(({ type, derived }) => !derived && (isShape(type) || type === 'TEXT_PATH'))

/** Whether all selected layers are directly on the page or in a section. Others can't be put into a section. */
const isOnPageOrInSection = (ed: EditorController) =>
  everySelected(({ parent }) => parent === ed.store.page || ed.store.readNode(parent)?.type === 'SECTION')(ed)

/**
 * Whether auto layout can be added to the selection. Sections can't have it, and a single variant only if it has none
 * yet.
 */
const canAddAutoLayout = (ed: EditorController) =>
  hasLayerOutsideInstances(ed) &&
  chosen(ed).every(({ type }) => type !== 'SECTION') &&
  (canConvert(ed) || (!several(ed) && !chosen(ed)[0]?.autoLayout))

/**
 * Creates the commands for the horizontal, vertical and grid directions. They differ in `flow`
 * alone, so a change to the condition below applies to all three.
 */
const layoutCommand = (id: string, label: string, flow: Parameters<typeof addLayout>[1]): EditorCommand => ({
  id,
  label,
  // Either auto layout can be added, or one layer has it already and gets another direction. The
  // second case matters for a variant that has a layout: it fails both parts of the last condition
  // in canAddAutoLayout. It's limited to a single layer, and mayDraw applies to both cases.
  enabled: (ed) =>
    (canAddAutoLayout(ed) ||
      (!several(ed) && hasLayerOutsideInstances(ed) && anySelected(({ autoLayout }) => autoLayout)(ed))) &&
    mayDraw(ed),
  run: (ed) => addLayout(ed, flow),
  agents: 'write',
})

/**
 * The spelling matters, as each value completes an engine command name: 'TOP' becomes ALIGN_TOP.
 * For points, the same value is sent as an argument.
 */
type Alignment = 'LEFT' | 'HORIZONTAL_CENTER' | 'RIGHT' | 'TOP' | 'VERTICAL_CENTER' | 'BOTTOM'

/**
 * Whether the selection can be aligned in this direction: layers with each other or with their parent, or the points of
 * a path. Layers in auto layout can only be aligned across its direction.
 */
const canAlign = (alignment: Alignment) => (ed: EditorController) => {
  // While a path is edited, the rules on flow and parent below are skipped, since they are about
  // placing layers.
  if (ed.vector.state.get().active) return hasLayerOutsideInstances(ed)
  // Translates the alignment into the axis of movement: 'BOTTOM' gives 'VERTICAL', and whatever
  // isn't in the list, such as 'RIGHT', gives 'HORIZONTAL'.
  const along = ['TOP', 'VERTICAL_CENTER', 'BOTTOM'].includes(alignment) ? 'VERTICAL' : 'HORIZONTAL'
  const layers = selectedOutsideInstances(ed)
  // Auto layout fixes positions along its flow, leaving the other axis free. For TOP, a layer in a
  // 'HORIZONTAL' flow gives false !== true and passes; for RIGHT it gives false !== false and
  // fails. Without a flow, two layers can be aligned with each other, and a lone layer with its
  // parent, unless that parent is the page. The command is enabled if this holds for at least one
  // layer.
  return layers.some(({ flow, parent }) =>
    flow ? (flow === 'VERTICAL') !== (along === 'VERTICAL') : layers.length > 1 || parent !== ed.store.page,
  )
}

/** Returns a command that aligns the selected layers, or the selected points while a path is being edited. */
const alignCommand = (id: string, label: string, alignment: Alignment): EditorCommand => ({
  ...engineCommand(`arrange.align-${id}`, label, `ALIGN_${alignment}`, { when: canAlign(alignment) }),
  // Overrides the run function that comes from the spread above, so the order of these properties
  // matters.
  run(ed) {
    // Decided when the command runs, not when it's created, because path editing can start and
    // stop in between. Without this branch, the layers would be aligned while the user is working
    // on points.
    if (ed.vector.state.get().active) runEngine(ed, ALIGN_POINTS_COMMAND, { align: alignment })
    else runEngine(ed, `ALIGN_${alignment}`)
  },
})

/** Returns a command that cuts overlapping shapes apart. The user's options for cutting apply. */
const pathfinderCommand = (id: string, label: string, name: CommandName): EditorCommand => ({
  id: `vector.pathfinder-${id}`,
  label,
  // The count ignores derived layers, because cutting needs at least two that can be changed.
  // canConvert also rejects the selection if any layer is in a set. The engine is asked last,
  // after these tests have passed.
  enabled: (ed) =>
    several(ed) && selectedOutsideInstances(ed).length > 1 && canConvert(ed) && engineAllows(ed, name),
  // Falls back to the loaded options if the UI state has none. They are copied into a new object
  // for the engine.
  run: (ed) => void runEngine(ed, name, { ...(ed.ui.get().pathfinder ?? loadPathfinderOptions()) }),
  agents: 'write',
})

/**
 * The list mixes two forms. Entries made with engineCommand name one engine command, with an
 * optional condition and fixed arguments. Entries written out as objects are for actions that call
 * other functions or set properties. Commands that share a rule share its check, so changing
 * canConvert, for instance, affects grouping, framing, masking, flattening and, through other
 * checks, the boolean and pathfinder commands.
 */
export const objectCommands: readonly EditorCommand[] = [
  engineCommand('object.group', 'Group selection', 'GROUP', { when: canConvert }),
  engineCommand('object.ungroup', 'Ungroup selection', 'UNGROUP', {
    when: anySelected(
      (layer) =>
        !layer.derived &&
        !isComponentSet(layer) &&
        (isGroup(layer) || isPlainFrame(layer) || layer.type === 'SECTION'),
    ),
  }),
  engineCommand('object.frame-selection', 'Frame selection', 'FRAME_SELECTION', { when: canConvert }),
  engineCommand('object.wrap-in-section', 'Wrap in new section', 'WRAP_IN_SECTION', {
    when: isOnPageOrInSection,
  }),
  engineCommand('object.convert-to-section', 'Convert to section', 'CONVERT_TO_SECTION', {
    // Combines a loose test with a strict one: any plain frame that isn't a component set will do,
    // but no selected layer may have a parent other than the page or a section.
    when: (ed) =>
      anySelected((layer) => isPlainFrame(layer) && !isComponentSet(layer))(ed) && isOnPageOrInSection(ed),
  }),
  engineCommand('object.convert-to-frame', 'Convert to frame', 'CONVERT_TO_FRAME', {
    when: anySelected((layer) => isGroup(layer) || layer.type === 'SECTION'),
  }),
  engineCommand('object.add-auto-layout', 'Add auto layout', 'ADD_AUTO_LAYOUT', { when: canAddAutoLayout }),
  engineCommand('object.remove-auto-layout', 'Remove auto layout', 'REMOVE_AUTO_LAYOUT', {
    when: anySelected((layer) => layer.autoLayout && !isInstance(layer)),
  }),
  engineCommand('object.remove-all-auto-layout', 'Remove all auto layout', 'REMOVE_ALL_AUTO_LAYOUT', {
    when: anySelected((layer) => layer.autoLayout && !isInstance(layer)),
  }),
  engineCommand('object.suggest-auto-layout', 'Suggest auto layout', 'SUGGEST_AUTO_LAYOUT', {
    when: anySelected((layer) => isPlainFrame(layer) && !layer.autoLayout),
  }),
  layoutCommand('object.layout-horizontal', 'Horizontal layout', 'HORIZONTAL'),
  layoutCommand('object.layout-vertical', 'Vertical layout', 'VERTICAL'),
  layoutCommand('object.layout-grid', 'Grid layout', 'GRID'),

  engineCommand('object.create-component', 'Create component', 'CREATE_COMPONENT', {
    args: { mode: 'SINGLE' },
    when: anySelected((layer) => !isInstantiable(layer) && !layer.derived),
  }),
  engineCommand('object.create-multiple-components', 'Create multiple components', 'CREATE_COMPONENT', {
    args: { mode: 'MULTIPLE' },
    // One layer that can become a component is enough, provided that several are selected. The
    // 'MULTIPLE' mode is what separates this from the command above.
    when: (ed) => several(ed) && anySelected((layer) => !isInstantiable(layer) && !layer.derived)(ed),
  }),
  engineCommand('object.combine-as-variants', 'Combine as variants', 'COMBINE_AS_VARIANTS', {
    // Both parts are needed: a lone component passes the second but has nothing to be combined
    // with.
    when: (ed) => several(ed) && everySelected(isComponent)(ed),
  }),
  engineCommand('object.add-variant', 'Add variant', 'ADD_VARIANT', { when: everySelected(isInstantiable) }),
  engineCommand('object.detach-instance', 'Detach instance', 'DETACH_INSTANCE', {
    when: anySelected(isInstance),
  }),
  engineCommand('object.reset-all-changes', 'Reset all changes', 'RESET_OVERRIDES', {
    when: anySelected((layer) => isInstance(layer) || layer.derived),
  }),
  engineCommand('object.push-changes', 'Push changes to main component', 'PUSH_CHANGES_TO_MAIN', {
    when: canPushChanges,
  }),
  {
    id: 'object.go-to-main-component',
    label: 'Go to main component',
    enabled: anySelected(isInstance),
    // `void` discards the returned value, so the command doesn't report when this has finished.
    run: (ed) => void goToMainComponent(ed),
  },
  engineCommand('object.convert-to-slot', 'Convert to slot', 'CONVERT_TO_SLOT'),
  engineCommand('object.wrap-in-new-slot', 'Wrap in new slot', 'WRAP_IN_NEW_SLOT'),

  engineCommand('object.use-as-mask', 'Use as mask', 'USE_AS_MASK', { when: canConvert }),
  engineCommand('object.bring-forward', 'Bring forward', 'BRING_FORWARD', { when: hasLayerOutsideInstances }),
  engineCommand('object.send-backward', 'Send backward', 'SEND_BACKWARD', { when: hasLayerOutsideInstances }),
  engineCommand('object.bring-to-front', 'Bring to front', 'BRING_TO_FRONT', {
    when: hasLayerOutsideInstances,
  }),
  engineCommand('object.send-to-back', 'Send to back', 'SEND_TO_BACK', { when: hasLayerOutsideInstances }),
  engineCommand('object.flip-horizontal', 'Flip horizontal', 'FLIP_HORIZONTAL', {
    when: hasLayerOutsideInstances,
  }),
  engineCommand('object.flip-vertical', 'Flip vertical', 'FLIP_VERTICAL', { when: hasLayerOutsideInstances }),
  engineCommand('object.toggle-visible', 'Show/Hide selection', 'TOGGLE_VISIBLE'),
  {
    id: 'object.hide-others',
    label: 'Hide other layers',
    enabled: some,
    run(ed) {
      const others = otherLayers(ed)
      // Skips the change if the list is empty, so running the command then leaves the document as
      // it is.
      if (others.length > 0) ed.setProps(others, { visible: false }, 'Hide other layers')
    },
    agents: 'write',
  },
  engineCommand('object.toggle-lock', 'Lock/Unlock selection', 'TOGGLE_LOCK'),
  engineCommand('object.apply-transforms', 'Apply transforms', 'APPLY_TRANSFORMS', {
    when: anySelected(({ type }) => type === 'TRANSFORM'),
  }),
  {
    id: 'object.reset-variable-modes',
    label: 'Reset variable modes',
    // Having permission isn't enough: the selection must also have explicit modes, or the command
    // would have no effect to offer.
    enabled: (ed) => engineAllows(ed, 'SET_VARIABLE_MODE') && hasExplicitModes(ed, ed.store.selection.refs),
    run: (ed) => resetModes(ed, ed.selection),
    agents: 'write',
  },
  {
    id: 'object.set-as-thumbnail',
    label: 'Set as thumbnail',
    // Combines a test of the selection with the permission to draw, because choosing a thumbnail
    // writes to the document.
    enabled: (ed) => canSetThumbnail(ed) && mayDraw(ed),
    run(ed) {
      const [ref] = ed.selection
      // Writes to node '0:0' and not to the selected layer, which is just referred to by `nodeID`.
      // Nothing is written if the selection is empty.
      if (ref) ed.setProps(['0:0'], { thumbnailInfo: { nodeID: ref, thumbnailVersion: '' } }, 'Set thumbnail')
    },
    agents: 'write',
  },

  alignCommand('left', 'Align left', 'LEFT'),
  alignCommand('horizontal-centers', 'Align horizontal centers', 'HORIZONTAL_CENTER'),
  alignCommand('right', 'Align right', 'RIGHT'),
  alignCommand('top', 'Align top', 'TOP'),
  alignCommand('vertical-centers', 'Align vertical centers', 'VERTICAL_CENTER'),
  alignCommand('bottom', 'Align bottom', 'BOTTOM'),
  engineCommand('arrange.tidy-up', 'Tidy up', 'TIDY_UP', { when: canArrange(2) }),
  engineCommand('arrange.distribute-horizontal', 'Distribute horizontal spacing', 'DISTRIBUTE_HORIZONTAL', {
    when: canArrange(3),
  }),
  engineCommand('arrange.distribute-vertical', 'Distribute vertical spacing', 'DISTRIBUTE_VERTICAL', {
    when: canArrange(3),
  }),
  engineCommand('arrange.pack-horizontal', 'Pack horizontal', 'PACK_HORIZONTAL', { when: canArrange(2) }),
  engineCommand('arrange.pack-vertical', 'Pack vertical', 'PACK_VERTICAL', { when: canArrange(2) }),
  engineCommand('arrange.round-to-pixel', 'Round to pixel', 'ROUND_TO_PIXEL', {
    when: hasLayerOutsideInstances,
  }),

  engineCommand('vector.union', 'Union selection', 'BOOLEAN_UNION', { when: canCombine }),
  engineCommand('vector.subtract', 'Subtract selection', 'BOOLEAN_SUBTRACT', { when: canCombine }),
  engineCommand('vector.intersect', 'Intersect selection', 'BOOLEAN_INTERSECT', { when: canCombine }),
  engineCommand('vector.exclude', 'Exclude selection', 'BOOLEAN_EXCLUDE', { when: canCombine }),
  pathfinderCommand('divide', 'Divide', 'PATHFINDER_DIVIDE'),
  pathfinderCommand('trim', 'Trim', 'PATHFINDER_TRIM'),
  pathfinderCommand('merge', 'Merge', 'PATHFINDER_MERGE'),
  pathfinderCommand('crop', 'Crop', 'PATHFINDER_CROP'),
  pathfinderCommand('outline', 'Outline', 'PATHFINDER_OUTLINE'),
  pathfinderCommand('minus-back', 'Minus back', 'PATHFINDER_MINUS_BACK'),
  engineCommand('vector.flatten', 'Flatten selection', 'FLATTEN', { when: canConvert }),
  engineCommand('vector.outline-stroke', 'Outline stroke', 'OUTLINE_STROKE', {
    when: hasLayerOutsideInstances,
  }),
  engineCommand('vector.join', 'Join points', 'VECTOR_JOIN', {
    when: anySelected(({ type }) => canBeOpenPath(type)),
  }),
  engineCommand('vector.split', 'Split path', 'VECTOR_SPLIT', {
    when: anySelected(({ type }) => type === 'VECTOR'),
  }),
  engineCommand('vector.simplify', 'Simplify…', 'VECTOR_SIMPLIFY', { when: hasOutline }),
  engineCommand('vector.offset', 'Offset…', 'VECTOR_OFFSET', { when: hasOutline }),
  engineCommand('vector.update-boolean', 'Update boolean groups', 'UPGRADE_VECTOR_OPERATION', {
    when: anySelected(({ type }) => type === 'BOOLEAN_OPERATION'),
  }),
  engineCommand('text.flip-path', 'Flip text path', 'FLIP_TEXT_PATH', {
    when: anySelected(({ type }) => type === 'TEXT_PATH'),
  }),
]
