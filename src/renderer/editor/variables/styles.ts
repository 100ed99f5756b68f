import type { ChangeInfo } from '../../../shared/design/interaction.ts'
import { STYLE_KIND_SINGULAR, type StyleKind, type StyleSlot } from '../../../shared/styles/styles.ts'
import { cleanVariableName, nextFreeName } from '../../../shared/variables/names.ts'
import type { EditorController } from '../controller/controller.ts'
import { runEngineCommand, tryEngineCommand } from './engine-commands.ts'
import { reloadLocalAssets } from './variable-index.ts'

const slotTarget = (slot: StyleSlot | undefined) =>
  slot === 'stroke' ? { target: 'STROKE' } : slot === 'fill' ? { target: 'FILL' } : {}

/**
 * Creates a style with the appearance of the layer `sourceLayerId`, and applies it to the layers `targetLayerIds`.
 * Returns the style's id, or null if that has failed.
 */
export function createStyle(
  ed: EditorController,
  kind: StyleKind,
  name: string,
  sourceLayerId: string | null = null,
  slot?: StyleSlot,
  targetLayerIds: readonly string[] = [],
): string | null {
  const create = () => {
    const args = {
      type: kind,
      name,
      ...(sourceLayerId && { from: sourceLayerId, apply: targetLayerIds.includes(sourceLayerId) }),
      ...slotTarget(slot),
    }
    const [style] = runEngineCommand(ed, 'CREATE_STYLE', args).created
    const others = targetLayerIds.filter((ref) => ref !== sourceLayerId)
    if (style && slot && others.length) applyStyle(ed, others, slot, style)
    return style ?? null
  }
  return ed.batch(`Create ${STYLE_KIND_SINGULAR[kind].toLowerCase()}`, create)
}

/**
 * Applies a style to layers. If `styleId` is null, their present style is detached instead. The layers keep its
 * appearance, but no longer change with it.
 */
export const applyStyle = (
  ed: EditorController,
  layerIds: readonly string[],
  slot: StyleSlot,
  styleId: string | null,
): boolean =>
  styleId
    ? tryEngineCommand(ed, 'APPLY_STYLE', { refs: layerIds, style: styleId, ...slotTarget(slot) })
    : tryEngineCommand(ed, 'DETACH_STYLE', { refs: layerIds, target: slot.toUpperCase() })

export const deleteStyle = (ed: EditorController, styleId: string): boolean =>
  tryEngineCommand(ed, 'DELETE_STYLE', { style: styleId })

/** Duplicates a style. The copy comes right after the original. */
export function duplicateStyle(ed: EditorController, id: string): string | null {
  const { styles, style: find } = reloadLocalAssets(ed)
  const source = find(id)
  if (!source) return null
  const name = nextFreeName(
    `${source.name} copy`,
    styles.map((each) => each.name),
  )
  const siblings = styles.filter(({ kind }) => kind === source.kind)
  return ed.batch('Duplicate style', () => {
    const [copy] = runEngineCommand(ed, 'CREATE_STYLE', { type: source.kind, name, from: id }).created
    if (!copy) return null
    // the new style only has the appearance of the original, so copy its other settings
    const { description, isPublishable, parameterConsumptionMap, fillPaints, effects, layoutGrids } =
      source.node
    ed.engine.setProps([copy], {
      description,
      isPublishable,
      parameterConsumptionMap,
      fillPaints,
      effects,
      layoutGrids,
    })
    runEngineCommand(ed, 'MOVE_STYLE', { styles: [copy], index: siblings.indexOf(source) + 1 })
    return copy
  })
}

export const updateStyle = (
  ed: EditorController,
  styleId: string,
  fields: Record<string, unknown>,
  label: string,
  info: Pick<ChangeInfo, 'final'>,
): boolean => ed.edit(label, info, () => ed.engine.setProps([styleId], fields))

export function renameStyle(ed: EditorController, styleId: string, name: string): void {
  const clean = cleanVariableName(name)
  if (clean) ed.setProps([styleId], { name: clean }, 'Rename style')
}
