/*
 * Defines the commands that act on selected layers: grouping, layout, components, stacking order,
 * alignment and vector operations. Small checks on the selection are combined into the condition
 * that enables each command, and most commands then pass a single named command to the engine.
 * Commands that need to choose between engine commands, pass user options or change properties
 * directly have their own run function. The checks keep no state; they read the selection afresh
 * on every call, so the same check can serve many commands.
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
} from '../../../../shared/document/layer-kinds.ts'
import { ALIGN_POINTS_COMMAND } from '../../../../shared/look/option-ranges.ts'
import {
  canDrawLayers,
  createEngineCommand,
  firstSelectedLayers,
  hasSelection,
  hasSeveralSelected,
  isEngineCommandEnabled,
  runEngineCommand,
  type SelectedLayer,
} from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import { canPushChangesToMain, goToMainComponent } from '../../components/actions.ts'
import type { EditorController } from '../../controller/controller.ts'
import { loadPathfinderOptions } from '../../controller/pathfinder.ts'
import { hasExplicitModes, resetVariableModes } from '../../variables/binding.ts'
import { applyAutoLayoutToSelection, canUseSelectionAsThumbnail, unselectedTopLevelLayers } from './frames.ts'

/**
 * Turns a test for one layer into a check for the editor. A single matching layer is enough, so a
 * mixed selection passes, and an empty one fails.
 */
const anySelected = (test: (layer: SelectedLayer) => boolean) => (ed: EditorController) =>
  firstSelectedLayers(ed).some(test)
/**
 * The check for a selection comes first because every() is true for an empty list. Without it,
 * commands such as "Add variant" would pass with nothing selected.
 */
const everySelected = (test: (layer: SelectedLayer) => boolean) => (ed: EditorController) =>
  hasSelection(ed) && firstSelectedLayers(ed).every(test)

/**
 * Leaves out derived layers, so conditions that count layers must use this list and not the size
 * of the whole selection.
 */
const selectedOutsideInstances = (ed: EditorController) =>
  firstSelectedLayers(ed).filter((layer) => !layer.derived)
/**
 * One layer that isn't derived is enough; derived layers selected along with it don't turn the
 * command off.
 */
const hasLayerOutsideInstances = anySelected((layer) => !layer.derived)

/**
 * Whether the selected layers can be converted to another type or wrapped in a new layer. Variants can't, because they
 * have to stay in their set.
 */
const canConvert = (ed: EditorController) =>
  hasLayerOutsideInstances(ed) && !firstSelectedLayers(ed).some(({ inSet }) => inSet)

/**
 * Returns a check for whether the selection can be arranged. It needs at least `least` layers, and auto layout mustn't
 * determine the position of all of them.
 */
const canArrange = (least: number) => (ed: EditorController) => {
  // A selection of one layer becomes an empty list, which fails for every minimum used below. With
  // three layers selected, one of them derived, two remain: canArrange(2) can pass but
  // canArrange(3) can't.
  const layers = hasSeveralSelected(ed) ? selectedOutsideInstances(ed) : []
  // Layers with a flow count towards the minimum. Two layers, one with a flow and one without,
  // therefore pass canArrange(2), while two with a flow don't.
  return layers.length >= least && layers.some(({ flow }) => !flow)
}

/**
 * Whether the selection can be combined with a boolean operation. Existing boolean groups can change their operation.
 */
const canCombine = (ed: EditorController) =>
  (hasSeveralSelected(ed) && selectedOutsideInstances(ed).length > 1 && canConvert(ed)) ||
  everySelected(({ type }) => type === 'BOOLEAN_OPERATION')(ed)

/** Whether a selected layer has an outline that can be simplified or offset. */
const hasOutline = anySelected(({ type, derived }) => !derived && (isShape(type) || type === 'TEXT_PATH'))

/** Whether all selected layers are directly on the page or in a section. Only such layers can be put into a section. */
const isOnPageOrInSection = (ed: EditorController) =>
  everySelected(({ parent }) => parent === ed.store.page || ed.store.readNode(parent)?.type === 'SECTION')(ed)

/**
 * Whether auto layout can be added to the selection. Sections can't have auto layout. A single variant can get it if it
 * has none yet.
 */
const canAddAutoLayout = (ed: EditorController) =>
  hasLayerOutsideInstances(ed) &&
  firstSelectedLayers(ed).every(({ type }) => type !== 'SECTION') &&
  (canConvert(ed) || (!hasSeveralSelected(ed) && !firstSelectedLayers(ed)[0]?.autoLayout))

/**
 * Returns a command that sets the layout direction of the selection. The type of `flow` is taken
 * from applyAutoLayoutToSelection, so the directions accepted here follow that function.
 */
const layoutCommand = (
  id: string,
  label: string,
  flow: Parameters<typeof applyAutoLayoutToSelection>[1],
): EditorCommand => ({
  id,
  label,
  // The second alternative is for a single layer that already has auto layout, whose direction can
  // then be changed. A variant with auto layout shows why it's needed: canConvert fails because
  // the variant is in a set, and canAddAutoLayout fails because it has a layout, yet switching its
  // direction is allowed. Drawing must be permitted in either case.
  enabled: (ed) =>
    (canAddAutoLayout(ed) ||
      (!hasSeveralSelected(ed) &&
        hasLayerOutsideInstances(ed) &&
        anySelected(({ autoLayout }) => autoLayout)(ed))) &&
    canDrawLayers(ed),
  // A single frame with auto layout just gets the new direction. Any other selection first goes
  // through ADD_AUTO_LAYOUT; for 'GRID' this is done with 'VERTICAL', and the grid is set
  // afterwards in the same batch.
  run: (ed) => applyAutoLayoutToSelection(ed, flow),
  agents: 'write',
})

/**
 * These values are appended to "ALIGN_" to form engine command names, as in ALIGN_LEFT, and are
 * also passed as the `align` argument for points. Renaming one changes what the engine receives.
 */
type Alignment = 'LEFT' | 'HORIZONTAL_CENTER' | 'RIGHT' | 'TOP' | 'VERTICAL_CENTER' | 'BOTTOM'

/**
 * Whether the selection can be aligned in this direction. While a path is being edited, its points are aligned.
 * Otherwise layers are aligned with each other or with their parent. Layers in auto layout can only be aligned across
 * its direction.
 */
const canAlign = (alignment: Alignment) => (ed: EditorController) => {
  // Points are aligned within their path, so neither the flow nor the parent of the layer matters
  // here.
  if (ed.vector.state.get().active) return hasLayerOutsideInstances(ed)
  // The axis along which layers would move. A new vertical alignment has to be added to this list,
  // or it would be treated as horizontal.
  const along = ['TOP', 'VERTICAL_CENTER', 'BOTTOM'].includes(alignment) ? 'VERTICAL' : 'HORIZONTAL'
  const layers = selectedOutsideInstances(ed)
  // A layer with a flow passes if the flow and the movement are on different axes: in a 'VERTICAL'
  // flow, LEFT gives true !== false and passes, while TOP gives true !== true and fails. Any other
  // flow value counts as not vertical. A layer without a flow needs something to align with,
  // either a second layer or a parent other than the page, so a lone layer directly on the page
  // fails. One passing layer enables the command.
  return layers.some(({ flow, parent }) =>
    flow ? (flow === 'VERTICAL') !== (along === 'VERTICAL') : layers.length > 1 || parent !== ed.store.page,
  )
}

/** Returns a command that aligns the selected layers, or the selected points while a path is being edited. */
const alignCommand = (id: string, label: string, alignment: Alignment): EditorCommand => ({
  ...createEngineCommand(`arrange.align-${id}`, label, `ALIGN_${alignment}`, { when: canAlign(alignment) }),
  // Has to stay below the spread, because the later property wins and this function must replace
  // the general one.
  run(ed) {
    // The editing state is read again at the moment of running, so the target matches what is
    // being edited then. Points share one engine command that takes the alignment as an argument,
    // whereas layers have a command for each alignment.
    if (ed.vector.state.get().active) runEngineCommand(ed, ALIGN_POINTS_COMMAND, { align: alignment })
    else runEngineCommand(ed, `ALIGN_${alignment}`)
  },
})

/** Returns a command that cuts overlapping shapes apart, with the options that the user has set for this. */
const pathfinderCommand = (id: string, label: string, name: CommandName): EditorCommand => ({
  id: `vector.pathfinder-${id}`,
  label,
  // Two selected layers aren't enough if one is derived, since only one would be left to cut.
  // Variants are refused through canConvert, and the engine has the last word on the named
  // command.
  enabled: (ed) =>
    hasSeveralSelected(ed) &&
    selectedOutsideInstances(ed).length > 1 &&
    canConvert(ed) &&
    isEngineCommandEnabled(ed, name),
  // Options in the current UI state take precedence, and the loaded ones are used if there are
  // none. The spread passes the engine a copy, so the object in the UI state isn't handed out
  // itself.
  run: (ed) => void runEngineCommand(ed, name, { ...(ed.ui.get().pathfinder ?? loadPathfinderOptions()) }),
  agents: 'write',
})

/**
 * Entries without a `when` add no condition of their own here, as with showing, locking and the
 * slot commands. Where `when` is given, it describes which selections make sense for the command,
 * and the same check is reused wherever the rule is the same, such as canConvert for grouping,
 * framing, masking and flattening.
 */
export const objectCommands: readonly EditorCommand[] = [
  createEngineCommand('object.group', 'Group selection', 'GROUP', { when: canConvert }),
  createEngineCommand('object.ungroup', 'Ungroup selection', 'UNGROUP', {
    when: anySelected(
      (layer) =>
        !layer.derived &&
        !isComponentSet(layer) &&
        (isGroup(layer) || isPlainFrame(layer) || layer.type === 'SECTION'),
    ),
  }),
  createEngineCommand('object.frame-selection', 'Frame selection', 'FRAME_SELECTION', { when: canConvert }),
  createEngineCommand('object.wrap-in-section', 'Wrap in new section', 'WRAP_IN_SECTION', {
    when: isOnPageOrInSection,
  }),
  createEngineCommand('object.convert-to-section', 'Convert to section', 'CONVERT_TO_SECTION', {
    // The two parts differ in strictness: one suitable frame is enough, but all selected layers
    // must be on the page or in a section. A frame inside another frame therefore disables the
    // command, even if a suitable one is selected with it.
    when: (ed) =>
      anySelected((layer) => isPlainFrame(layer) && !isComponentSet(layer))(ed) && isOnPageOrInSection(ed),
  }),
  createEngineCommand('object.convert-to-frame', 'Convert to frame', 'CONVERT_TO_FRAME', {
    when: anySelected((layer) => isGroup(layer) || layer.type === 'SECTION'),
  }),
  createEngineCommand('object.add-auto-layout', 'Add auto layout', 'ADD_AUTO_LAYOUT', {
    when: canAddAutoLayout,
  }),
  createEngineCommand('object.remove-auto-layout', 'Remove auto layout', 'REMOVE_AUTO_LAYOUT', {
    when: anySelected((layer) => layer.autoLayout && !isInstance(layer)),
  }),
  createEngineCommand('object.remove-all-auto-layout', 'Remove all auto layout', 'REMOVE_ALL_AUTO_LAYOUT', {
    when: anySelected((layer) => layer.autoLayout && !isInstance(layer)),
  }),
  createEngineCommand('object.suggest-auto-layout', 'Suggest auto layout', 'SUGGEST_AUTO_LAYOUT', {
    when: anySelected((layer) => isPlainFrame(layer) && !layer.autoLayout),
  }),
  layoutCommand('object.layout-horizontal', 'Horizontal layout', 'HORIZONTAL'),
  layoutCommand('object.layout-vertical', 'Vertical layout', 'VERTICAL'),
  layoutCommand('object.layout-grid', 'Grid layout', 'GRID'),

  createEngineCommand('object.create-component', 'Create component', 'CREATE_COMPONENT', {
    args: { mode: 'SINGLE' },
    when: anySelected((layer) => !isInstantiable(layer) && !layer.derived),
  }),
  createEngineCommand('object.create-multiple-components', 'Create multiple components', 'CREATE_COMPONENT', {
    args: { mode: 'MULTIPLE' },
    // Uses the same engine command as "Create component" and differs in the mode. Of the several
    // layers, just one has to be neither instantiable nor derived.
    when: (ed) =>
      hasSeveralSelected(ed) && anySelected((layer) => !isInstantiable(layer) && !layer.derived)(ed),
  }),
  createEngineCommand('object.combine-as-variants', 'Combine as variants', 'COMBINE_AS_VARIANTS', {
    // A single layer of another kind in the selection disables this, unlike the checks built on
    // anySelected.
    when: (ed) => hasSeveralSelected(ed) && everySelected(isComponent)(ed),
  }),
  createEngineCommand('object.add-variant', 'Add variant', 'ADD_VARIANT', {
    when: everySelected(isInstantiable),
  }),
  createEngineCommand('object.detach-instance', 'Detach instance', 'DETACH_INSTANCE', {
    when: anySelected(isInstance),
  }),
  createEngineCommand('object.reset-all-changes', 'Reset all changes', 'RESET_OVERRIDES', {
    when: anySelected((layer) => isInstance(layer) || layer.derived),
  }),
  createEngineCommand('object.push-changes', 'Push changes to main component', 'PUSH_CHANGES_TO_MAIN', {
    when: canPushChangesToMain,
  }),
  {
    id: 'object.go-to-main-component',
    label: 'Go to main component',
    enabled: anySelected(isInstance),
    // The result is dropped, so whoever runs the command gets nothing to wait for.
    run: (ed) => void goToMainComponent(ed),
  },
  createEngineCommand('object.convert-to-slot', 'Convert to slot', 'CONVERT_TO_SLOT'),
  createEngineCommand('object.wrap-in-new-slot', 'Wrap in new slot', 'WRAP_IN_NEW_SLOT'),

  createEngineCommand('object.use-as-mask', 'Use as mask', 'USE_AS_MASK', { when: canConvert }),
  createEngineCommand('object.bring-forward', 'Bring forward', 'BRING_FORWARD', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('object.send-backward', 'Send backward', 'SEND_BACKWARD', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('object.bring-to-front', 'Bring to front', 'BRING_TO_FRONT', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('object.send-to-back', 'Send to back', 'SEND_TO_BACK', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('object.flip-horizontal', 'Flip horizontal', 'FLIP_HORIZONTAL', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('object.flip-vertical', 'Flip vertical', 'FLIP_VERTICAL', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('object.toggle-visible', 'Show/Hide selection', 'TOGGLE_VISIBLE'),
  {
    id: 'object.hide-others',
    label: 'Hide other layers',
    enabled: hasSelection,
    run(ed) {
      // Layers that contain a selected layer are kept. If a page has A, B and a hidden C, and a
      // child of A is selected, the list is just B.
      const others = unselectedTopLevelLayers(ed)
      // With nothing left to hide, no change is made to the document.
      if (others.length > 0) ed.setProps(others, { visible: false }, 'Hide other layers')
    },
    agents: 'write',
  },
  createEngineCommand('object.toggle-lock', 'Lock/Unlock selection', 'TOGGLE_LOCK'),
  createEngineCommand('object.apply-transforms', 'Apply transforms', 'APPLY_TRANSFORMS', {
    when: anySelected(({ type }) => type === 'TRANSFORM'),
  }),
  {
    id: 'object.reset-variable-modes',
    label: 'Reset variable modes',
    // Needs both the engine's permission to set modes and a selected layer with modes of its own,
    // as there would be nothing to reset otherwise.
    enabled: (ed) =>
      isEngineCommandEnabled(ed, 'SET_VARIABLE_MODE') && hasExplicitModes(ed, ed.store.selection.refs),
    run: (ed) => resetVariableModes(ed, ed.selection),
    agents: 'write',
  },
  {
    id: 'object.set-as-thumbnail',
    label: 'Set as thumbnail',
    // The selection has to be one frame directly on the page, not an instance, and not the
    // thumbnail already chosen.
    enabled: (ed) => canUseSelectionAsThumbnail(ed) && canDrawLayers(ed),
    run(ed) {
      const [ref] = ed.selection
      // The choice is stored on node '0:0' and refers to the frame by its id; the frame itself
      // isn't changed. The guard covers an empty selection, for which `ref` is undefined.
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
  createEngineCommand('arrange.tidy-up', 'Tidy up', 'TIDY_UP', { when: canArrange(2) }),
  createEngineCommand(
    'arrange.distribute-horizontal',
    'Distribute horizontal spacing',
    'DISTRIBUTE_HORIZONTAL',
    {
      when: canArrange(3),
    },
  ),
  createEngineCommand('arrange.distribute-vertical', 'Distribute vertical spacing', 'DISTRIBUTE_VERTICAL', {
    when: canArrange(3),
  }),
  createEngineCommand('arrange.pack-horizontal', 'Pack horizontal', 'PACK_HORIZONTAL', {
    when: canArrange(2),
  }),
  createEngineCommand('arrange.pack-vertical', 'Pack vertical', 'PACK_VERTICAL', { when: canArrange(2) }),
  createEngineCommand('arrange.round-to-pixel', 'Round to pixel', 'ROUND_TO_PIXEL', {
    when: hasLayerOutsideInstances,
  }),

  createEngineCommand('vector.union', 'Union selection', 'BOOLEAN_UNION', { when: canCombine }),
  createEngineCommand('vector.subtract', 'Subtract selection', 'BOOLEAN_SUBTRACT', { when: canCombine }),
  createEngineCommand('vector.intersect', 'Intersect selection', 'BOOLEAN_INTERSECT', { when: canCombine }),
  createEngineCommand('vector.exclude', 'Exclude selection', 'BOOLEAN_EXCLUDE', { when: canCombine }),
  pathfinderCommand('divide', 'Divide', 'PATHFINDER_DIVIDE'),
  pathfinderCommand('trim', 'Trim', 'PATHFINDER_TRIM'),
  pathfinderCommand('merge', 'Merge', 'PATHFINDER_MERGE'),
  pathfinderCommand('crop', 'Crop', 'PATHFINDER_CROP'),
  pathfinderCommand('outline', 'Outline', 'PATHFINDER_OUTLINE'),
  pathfinderCommand('minus-back', 'Minus back', 'PATHFINDER_MINUS_BACK'),
  createEngineCommand('vector.flatten', 'Flatten selection', 'FLATTEN', { when: canConvert }),
  createEngineCommand('vector.outline-stroke', 'Outline stroke', 'OUTLINE_STROKE', {
    when: hasLayerOutsideInstances,
  }),
  createEngineCommand('vector.join', 'Join points', 'VECTOR_JOIN', {
    when: anySelected(({ type }) => canBeOpenPath(type)),
  }),
  createEngineCommand('vector.split', 'Split path', 'VECTOR_SPLIT', {
    when: anySelected(({ type }) => type === 'VECTOR'),
  }),
  createEngineCommand('vector.simplify', 'Simplify…', 'VECTOR_SIMPLIFY', { when: hasOutline }),
  createEngineCommand('vector.offset', 'Offset…', 'VECTOR_OFFSET', { when: hasOutline }),
  createEngineCommand('vector.update-boolean', 'Update boolean groups', 'UPGRADE_VECTOR_OPERATION', {
    when: anySelected(({ type }) => type === 'BOOLEAN_OPERATION'),
  }),
  createEngineCommand('text.flip-path', 'Flip text path', 'FLIP_TEXT_PATH', {
    when: anySelected(({ type }) => type === 'TEXT_PATH'),
  }),
]
