import type { CommandName } from '../../../../../engine/index.ts'
import {
  isComponent,
  isComponentSet,
  isGroup,
  isInstance,
  isMain,
  isPath,
  isPlainFrame,
  isShape,
} from '../../../../shared/document/kinds.ts'
import { POINT_ALIGN } from '../../../../shared/look/constants.ts'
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

const any = (test: (layer: Chosen) => boolean) => (ed: EditorController) => chosen(ed).some(test)
const every = (test: (layer: Chosen) => boolean) => (ed: EditorController) =>
  some(ed) && chosen(ed).every(test)

const ownOf = (ed: EditorController) => chosen(ed).filter((layer) => !layer.derived)
const own = any((layer) => !layer.derived)

/** Whether the selection can be converted or wrapped. Variants can't, because they have to stay in their set. */
const makes = (ed: EditorController) => own(ed) && !chosen(ed).some(({ inSet }) => inSet)

/**
 * Returns whether at least `least` layers are selected that can be arranged, because at least one of them isn't placed
 * by auto layout.
 */
const arrangeable = (least: number) => (ed: EditorController) => {
  const layers = several(ed) ? ownOf(ed) : []
  return layers.length >= least && layers.some(({ flow }) => !flow)
}

/**
 * Whether the selection can be combined with a boolean operation. Existing boolean groups can change their operation.
 */
const joinable = (ed: EditorController) =>
  (several(ed) && ownOf(ed).length > 1 && makes(ed)) || every(({ type }) => type === 'BOOLEAN_OPERATION')(ed)

/** Whether a selected layer has an outline that can be simplified or offset. */
const drawn = any(({ type, derived }) => !derived && (isShape(type) || type === 'TEXT_PATH'))

/** Whether all selected layers are directly on the page or in a section. Others can't be put into a section. */
const onPage = (ed: EditorController) =>
  every(({ parent }) => parent === ed.store.page || ed.store.readNode(parent)?.type === 'SECTION')(ed)

/**
 * Whether auto layout can be added to the selection. Sections can't have it, and a single variant only if it has none
 * yet.
 */
const canFlow = (ed: EditorController) =>
  own(ed) &&
  chosen(ed).every(({ type }) => type !== 'SECTION') &&
  (makes(ed) || (!several(ed) && !chosen(ed)[0]?.autoLayout))

const layout = (id: string, label: string, flow: Parameters<typeof addLayout>[1]): EditorCommand => ({
  id,
  label,
  enabled: (ed) =>
    (canFlow(ed) || (!several(ed) && own(ed) && any(({ autoLayout }) => autoLayout)(ed))) && mayDraw(ed),
  run: (ed) => addLayout(ed, flow),
  agents: 'write',
})

type Alignment = 'LEFT' | 'HORIZONTAL_CENTER' | 'RIGHT' | 'TOP' | 'VERTICAL_CENTER' | 'BOTTOM'

/**
 * Whether the selection can be aligned in this direction: layers with each other or with their parent, or the points of
 * a path. Layers in auto layout can only be aligned across its direction.
 */
const alignable = (to: Alignment) => (ed: EditorController) => {
  if (ed.vector.state.get().active) return own(ed)
  const along = ['TOP', 'VERTICAL_CENTER', 'BOTTOM'].includes(to) ? 'VERTICAL' : 'HORIZONTAL'
  const layers = ownOf(ed)
  return layers.some(({ flow, parent }) =>
    flow ? (flow === 'VERTICAL') !== (along === 'VERTICAL') : layers.length > 1 || parent !== ed.store.page,
  )
}

/** Returns a command that aligns the selected layers, or the selected points while a path is being edited. */
const align = (id: string, label: string, to: Alignment): EditorCommand => ({
  ...engineCommand(`arrange.align-${id}`, label, `ALIGN_${to}`, { when: alignable(to) }),
  run(ed) {
    if (ed.vector.state.get().active) runEngine(ed, POINT_ALIGN, { align: to })
    else runEngine(ed, `ALIGN_${to}`)
  },
})

/** Returns a command that cuts overlapping shapes apart. The user's options for cutting apply. */
const pathfinder = (id: string, label: string, name: CommandName): EditorCommand => ({
  id: `vector.pathfinder-${id}`,
  label,
  enabled: (ed) => several(ed) && ownOf(ed).length > 1 && makes(ed) && engineAllows(ed, name),
  run: (ed) => void runEngine(ed, name, { ...(ed.ui.get().pathfinder ?? loadPathfinderOptions()) }),
  agents: 'write',
})

export const objectCommands: readonly EditorCommand[] = [
  engineCommand('object.group', 'Group selection', 'GROUP', { when: makes }),
  engineCommand('object.ungroup', 'Ungroup selection', 'UNGROUP', {
    when: any(
      (layer) =>
        !layer.derived &&
        !isComponentSet(layer) &&
        (isGroup(layer) || isPlainFrame(layer) || layer.type === 'SECTION'),
    ),
  }),
  engineCommand('object.frame-selection', 'Frame selection', 'FRAME_SELECTION', { when: makes }),
  engineCommand('object.wrap-in-section', 'Wrap in new section', 'WRAP_IN_SECTION', { when: onPage }),
  engineCommand('object.convert-to-section', 'Convert to section', 'CONVERT_TO_SECTION', {
    when: (ed) => any((layer) => isPlainFrame(layer) && !isComponentSet(layer))(ed) && onPage(ed),
  }),
  engineCommand('object.convert-to-frame', 'Convert to frame', 'CONVERT_TO_FRAME', {
    when: any((layer) => isGroup(layer) || layer.type === 'SECTION'),
  }),
  engineCommand('object.add-auto-layout', 'Add auto layout', 'ADD_AUTO_LAYOUT', { when: canFlow }),
  engineCommand('object.remove-auto-layout', 'Remove auto layout', 'REMOVE_AUTO_LAYOUT', {
    when: any((layer) => layer.autoLayout && !isInstance(layer)),
  }),
  engineCommand('object.remove-all-auto-layout', 'Remove all auto layout', 'REMOVE_ALL_AUTO_LAYOUT', {
    when: any((layer) => layer.autoLayout && !isInstance(layer)),
  }),
  engineCommand('object.suggest-auto-layout', 'Suggest auto layout', 'SUGGEST_AUTO_LAYOUT', {
    when: any((layer) => isPlainFrame(layer) && !layer.autoLayout),
  }),
  layout('object.layout-horizontal', 'Horizontal layout', 'HORIZONTAL'),
  layout('object.layout-vertical', 'Vertical layout', 'VERTICAL'),
  layout('object.layout-grid', 'Grid layout', 'GRID'),

  engineCommand('object.create-component', 'Create component', 'CREATE_COMPONENT', {
    args: { mode: 'SINGLE' },
    when: any((layer) => !isMain(layer) && !layer.derived),
  }),
  engineCommand('object.create-multiple-components', 'Create multiple components', 'CREATE_COMPONENT', {
    args: { mode: 'MULTIPLE' },
    when: (ed) => several(ed) && any((layer) => !isMain(layer) && !layer.derived)(ed),
  }),
  engineCommand('object.combine-as-variants', 'Combine as variants', 'COMBINE_AS_VARIANTS', {
    when: (ed) => several(ed) && every(isComponent)(ed),
  }),
  engineCommand('object.add-variant', 'Add variant', 'ADD_VARIANT', { when: every(isMain) }),
  engineCommand('object.detach-instance', 'Detach instance', 'DETACH_INSTANCE', {
    when: any(isInstance),
  }),
  engineCommand('object.reset-all-changes', 'Reset all changes', 'RESET_OVERRIDES', {
    when: any((layer) => isInstance(layer) || layer.derived),
  }),
  engineCommand('object.push-changes', 'Push changes to main component', 'PUSH_CHANGES_TO_MAIN', {
    when: canPushChanges,
  }),
  {
    id: 'object.go-to-main-component',
    label: 'Go to main component',
    enabled: any(isInstance),
    run: (ed) => void goToMainComponent(ed),
  },
  engineCommand('object.convert-to-slot', 'Convert to slot', 'CONVERT_TO_SLOT'),
  engineCommand('object.wrap-in-new-slot', 'Wrap in new slot', 'WRAP_IN_NEW_SLOT'),

  engineCommand('object.use-as-mask', 'Use as mask', 'USE_AS_MASK', { when: makes }),
  engineCommand('object.bring-forward', 'Bring forward', 'BRING_FORWARD', { when: own }),
  engineCommand('object.send-backward', 'Send backward', 'SEND_BACKWARD', { when: own }),
  engineCommand('object.bring-to-front', 'Bring to front', 'BRING_TO_FRONT', { when: own }),
  engineCommand('object.send-to-back', 'Send to back', 'SEND_TO_BACK', { when: own }),
  engineCommand('object.flip-horizontal', 'Flip horizontal', 'FLIP_HORIZONTAL', { when: own }),
  engineCommand('object.flip-vertical', 'Flip vertical', 'FLIP_VERTICAL', { when: own }),
  engineCommand('object.toggle-visible', 'Show/Hide selection', 'TOGGLE_VISIBLE'),
  {
    id: 'object.hide-others',
    label: 'Hide other layers',
    enabled: some,
    run(ed) {
      const others = otherLayers(ed)
      if (others.length > 0) ed.setProps(others, { visible: false }, 'Hide other layers')
    },
    agents: 'write',
  },
  engineCommand('object.toggle-lock', 'Lock/Unlock selection', 'TOGGLE_LOCK'),
  engineCommand('object.apply-transforms', 'Apply transforms', 'APPLY_TRANSFORMS', {
    when: any(({ type }) => type === 'TRANSFORM'),
  }),
  {
    id: 'object.reset-variable-modes',
    label: 'Reset variable modes',
    enabled: (ed) => engineAllows(ed, 'SET_VARIABLE_MODE') && hasExplicitModes(ed, ed.store.selection.refs),
    run: (ed) => resetModes(ed, ed.selection),
    agents: 'write',
  },
  {
    id: 'object.set-as-thumbnail',
    label: 'Set as thumbnail',
    enabled: (ed) => canSetThumbnail(ed) && mayDraw(ed),
    run(ed) {
      const [ref] = ed.selection
      if (ref) ed.setProps(['0:0'], { thumbnailInfo: { nodeID: ref, thumbnailVersion: '' } }, 'Set thumbnail')
    },
    agents: 'write',
  },

  align('left', 'Align left', 'LEFT'),
  align('horizontal-centers', 'Align horizontal centers', 'HORIZONTAL_CENTER'),
  align('right', 'Align right', 'RIGHT'),
  align('top', 'Align top', 'TOP'),
  align('vertical-centers', 'Align vertical centers', 'VERTICAL_CENTER'),
  align('bottom', 'Align bottom', 'BOTTOM'),
  engineCommand('arrange.tidy-up', 'Tidy up', 'TIDY_UP', { when: arrangeable(2) }),
  engineCommand('arrange.distribute-horizontal', 'Distribute horizontal spacing', 'DISTRIBUTE_HORIZONTAL', {
    when: arrangeable(3),
  }),
  engineCommand('arrange.distribute-vertical', 'Distribute vertical spacing', 'DISTRIBUTE_VERTICAL', {
    when: arrangeable(3),
  }),
  engineCommand('arrange.pack-horizontal', 'Pack horizontal', 'PACK_HORIZONTAL', { when: arrangeable(2) }),
  engineCommand('arrange.pack-vertical', 'Pack vertical', 'PACK_VERTICAL', { when: arrangeable(2) }),
  engineCommand('arrange.round-to-pixel', 'Round to pixel', 'ROUND_TO_PIXEL', { when: own }),

  engineCommand('vector.union', 'Union selection', 'BOOLEAN_UNION', { when: joinable }),
  engineCommand('vector.subtract', 'Subtract selection', 'BOOLEAN_SUBTRACT', { when: joinable }),
  engineCommand('vector.intersect', 'Intersect selection', 'BOOLEAN_INTERSECT', { when: joinable }),
  engineCommand('vector.exclude', 'Exclude selection', 'BOOLEAN_EXCLUDE', { when: joinable }),
  pathfinder('divide', 'Divide', 'PATHFINDER_DIVIDE'),
  pathfinder('trim', 'Trim', 'PATHFINDER_TRIM'),
  pathfinder('merge', 'Merge', 'PATHFINDER_MERGE'),
  pathfinder('crop', 'Crop', 'PATHFINDER_CROP'),
  pathfinder('outline', 'Outline', 'PATHFINDER_OUTLINE'),
  pathfinder('minus-back', 'Minus back', 'PATHFINDER_MINUS_BACK'),
  engineCommand('vector.flatten', 'Flatten selection', 'FLATTEN', { when: makes }),
  engineCommand('vector.outline-stroke', 'Outline stroke', 'OUTLINE_STROKE', { when: own }),
  engineCommand('vector.join', 'Join points', 'VECTOR_JOIN', {
    when: any(({ type }) => isPath(type)),
  }),
  engineCommand('vector.split', 'Split path', 'VECTOR_SPLIT', { when: any(({ type }) => type === 'VECTOR') }),
  engineCommand('vector.simplify', 'Simplify…', 'VECTOR_SIMPLIFY', { when: drawn }),
  engineCommand('vector.offset', 'Offset…', 'VECTOR_OFFSET', { when: drawn }),
  engineCommand('vector.update-boolean', 'Update boolean groups', 'UPGRADE_VECTOR_OPERATION', {
    when: any(({ type }) => type === 'BOOLEAN_OPERATION'),
  }),
  engineCommand('text.flip-path', 'Flip text path', 'FLIP_TEXT_PATH', {
    when: any(({ type }) => type === 'TEXT_PATH'),
  }),
]
