import { useRef, useSyncExternalStore } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isFrame } from '../../../../shared/document/layer-kinds.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { Icon, MenuButton, useT } from '../../../design/index.ts'
import { useEditor, useTopics } from '../../controller/hooks.ts'
import { parentLayerOf } from '../hooks.ts'
import type { ShownFields } from '../shown-fields.ts'
import { type ComponentContext, commonComponentContext } from './component-context.ts'
import { applyFrameMenuEntry, availableFrameKinds, frameMenuEntries } from './frame-kind.ts'
import { HeaderActions } from './HeaderActions.tsx'
import { headerActionsFor, layerTypeTitle, selectionKindOf } from './selection-kinds.ts'

const KINDS_WITH_FRAME_MENU = new Set(['frame', 'group', 'section'])

/**
 * Header of the panel: the type of the selected layer or the number of layers, and buttons for the most common actions.
 */
export function SelectionHeader({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const version = useTopics(ed.store, 'selection', 'structure')
  const editing = useEditedTextId()
  const context = useComponentContext(nodes)
  const [node] = nodes
  if (!node) return null
  const parents = nodes.map((one) => parentLayerOf(ed, one))
  const inFrame = parents.every((parent) => parent !== null && isFrame(parent))
  const kind = selectionKindOf(nodes, inFrame, editing)
  const title = layerTypeTitle(node)
  const shown = nodes.length > 1 ? t('{n} selected', { n: nodes.length }) : tx('layer', title)
  return (
    <header className="design-header">
      {KINDS_WITH_FRAME_MENU.has(kind) ? (
        <MenuButton
          className="design-kind"
          label={t('{type}, Frame Dimension Presets', { type: shown })}
          entries={() => frameMenuEntries(title, availableFrameKinds(ed, nodes))}
          gap={8}
          onSelect={(id) => {
            applyFrameMenuEntry(ed, ed.selectedNodes(), id)
            ed.focusCanvas()
          }}
        >
          <span>{shown}</span>
          <Icon name="16.chevron.down" />
        </MenuButton>
      ) : (
        <h2 className="design-kind">
          <span>{shown}</span>
        </h2>
      )}
      <HeaderActions
        nodes={nodes}
        kind={kind}
        row={headerActionsFor(kind, inFrame, context)}
        set={context.set}
        version={version}
      />
    </header>
  )
}
// The title depends on the fills of a single layer, because a rectangle with an image fill is called "Image". For
// several layers, changed fills don't render the header again.
SelectionHeader.shows = { fillPaints: [] } satisfies ShownFields

/**
 * Returns how the selected layers relate to components. This is computed again when the selection or the layer tree
 * changes, but not when layers only move on the page.
 */
function useComponentContext(nodes: readonly NodeRecord[]): ComponentContext {
  const ed = useEditor()
  const version = useTopics(ed.store, 'selection', 'structure')
  const kept = useRef<{ version: number; context: ComponentContext } | null>(null)
  if (kept.current?.version !== version)
    kept.current = { version, context: commonComponentContext(ed, nodes) }
  return kept.current.context
}

/** Returns the id of the text layer that is being edited on the canvas, or null. */
function useEditedTextId(): string | null {
  const { engine } = useEditor()
  return useSyncExternalStore(
    (listener) => engine.on('TEXT_EDIT', listener),
    () => engine.textEdit?.ref ?? null,
  )
}
