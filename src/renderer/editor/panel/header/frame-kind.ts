import type { NodeRecord } from '../../../../../engine/index.ts'
import { isAutoLayoutMode } from '../../../../shared/document/layer-kinds.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { parentLayerOf } from '../hooks.ts'
import { resizeLayer } from '../layout/resize.ts'
import { idsOf } from '../mixed.ts'
import { FRAME_PRESETS } from './frame-presets.ts'
import { type FrameKind, frameKindOf } from './selection-kinds.ts'

const FRAME_KINDS: readonly FrameKind[] = ['Section', 'Frame', 'Group']

/**
 * Whether all these layers are frames or groups that can become sections. A section can only be on a page or inside
 * another section.
 */
const canAllBecomeSections = (ed: EditorController, nodes: readonly NodeRecord[]): boolean =>
  nodes.length > 0 &&
  nodes.every((node) => {
    const kind = frameKindOf(node)
    const parent = parentLayerOf(ed, node)
    return node.type === 'FRAME' && kind !== 'Section' && (parent === null || parent.type === 'SECTION')
  })

export const availableFrameKinds = (ed: EditorController, nodes: readonly NodeRecord[]): FrameKind[] =>
  nodes.every((node) => node.type === 'FRAME' && !node.isStateGroup)
    ? FRAME_KINDS.filter((kind) => kind !== 'Section' || canAllBecomeSections(ed, nodes))
    : []

/** Converts frames and groups to groups, frames or sections. Returns whether any layer was converted. */
function convertFrameKind(ed: EditorController, nodes: readonly NodeRecord[], newKind: FrameKind): boolean {
  const others = nodes.filter((node) => frameKindOf(node) !== newKind)
  const [first] = others
  if (!first) return false
  const refs = idsOf(others)
  const from = frameKindOf(first)
  if (newKind === 'Section') {
    if (!canAllBecomeSections(ed, others)) return false
    ed.batch('Convert to section', () => ed.engine.command('CONVERT_TO_SECTION', { refs }))
    return true
  }
  if (from === 'Group' && newKind === 'Frame') {
    ed.setProps(refs, { resizeToFit: false, frameMaskDisabled: true }, 'Convert to frame')
    return true
  }
  if (from === 'Frame' && newKind === 'Group') {
    const flowing = idsOf(others.filter(({ stackMode }) => isAutoLayoutMode(stackMode)))
    const bare = { fillPaints: [], strokePaints: [], effects: [] }
    ed.batch('Convert to group', () => {
      // use the command to remove auto layout, because it keeps the stacking order of the children
      if (flowing.length > 0) ed.engine.command('REMOVE_AUTO_LAYOUT', { refs: flowing })
      ed.engine.setProps(refs, { resizeToFit: true, frameMaskDisabled: true, ...bare })
    })
    return true
  }
  return false
}

const KIND_PREFIX = 'kind:'

export function frameMenuEntries(
  currentKind: string,
  enabledKinds: readonly FrameKind[] = FRAME_KINDS,
): MenuEntry[] {
  return [
    { header: t('Frame Layout Options') },
    ...FRAME_KINDS.map((kind) => ({
      id: `${KIND_PREFIX}${kind}`,
      label: t(kind),
      checked: kind === currentKind,
      disabled: kind !== currentKind && !enabledKinds.includes(kind),
    })),
    ...FRAME_PRESETS.flatMap(({ header, items }): MenuEntry[] => [
      '-',
      { header: t(header) },
      ...items.map(([name, width, height]) => ({
        id: `${width}x${height}:${name}`,
        label: t(name),
        hint: `${width}×${height}`,
      })),
    ]),
  ]
}

/**
 * Applies an entry of the frame menu: converts the layers to a frame, group or section, or gives them a preset size.
 */
export function applyFrameMenuEntry(
  ed: EditorController,
  nodes: readonly NodeRecord[],
  entryId: string,
): void {
  if (entryId.startsWith(KIND_PREFIX)) {
    convertFrameKind(ed, nodes, entryId.slice(KIND_PREFIX.length) as FrameKind)
    return
  }
  const [, width, height] = /^(\d+)x(\d+):/.exec(entryId) ?? []
  if (!width || !height) return
  ed.batch('Frame preset', () => {
    for (const [axis, value] of [
      ['x', Number(width)],
      ['y', Number(height)],
    ] as const)
      for (const { guid } of nodes) {
        const node = ed.store.readNode(guid)
        if (node)
          resizeLayer(ed, { ...node, proportionsConstrained: false }, parentLayerOf(ed, node), axis, value)
      }
  })
}
