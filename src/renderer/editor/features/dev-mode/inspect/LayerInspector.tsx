/*
 * Puts together the inspector for a single layer: a header with its name, kind, status and
 * actions, followed by the sections with its details. The layer's data and component info are read
 * once here and passed down. The header's menu and the links section share one piece of state,
 * which is how a menu entry can open the field for a new link further down.
 */
import { useMemo, useState } from 'react'
import { layerTypeLabel } from '../../../../../shared/dev/box.ts'
import { readDevStatus, statusIn, statusOf } from '../../../../../shared/dev/statuses.ts'
import { isGroup } from '../../../../../shared/document/layer-kinds.ts'
import { editedAgo } from '../../../../../shared/i18n/times.ts'
import {
  copyTextWithToast,
  EmptyState,
  Icon,
  IconButton,
  MenuButton,
  type MenuEntry,
  useT,
} from '../../../../design/index.ts'
import { runEditorCommand } from '../../../commands/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { editorLayerIcon, type LayerRowDetails } from '../../../layers/layer-icons.ts'
import { fileKeyOf } from '../../../links/follow-link.ts'
import type { CodeSettings } from '../code/CodeLanguageMenu.tsx'
import { CopyButton } from '../copy-buttons.tsx'
import { McpSection } from '../mcp/McpSection.tsx'
import { StatusTag } from '../review/StatusTag.tsx'
import { boundsOfElement, canEditDevResources, canHaveStatus, openStatusMenu } from '../state.ts'
import { useViewerDoc } from '../viewer-doc.ts'
import { LayerSections } from './LayerSections.tsx'

export function LayerInspector({ id, settings }: { id: string; settings: CodeSettings }) {
  const t = useT()
  const ed = useEditor()
  const doc = useViewerDoc()
  const input = useMemo(() => doc.readInspectInput(id), [doc, id])
  // The callback doesn't use `doc`, but as a dependency it makes the info be read again whenever
  // `doc` is replaced. Without it, the info could be older than `input`.
  const info = useMemo(() => ed.engine.componentInfo(id), [ed, doc, id])
  // The ID of the layer that a link is being added to, not just a flag. This component stays
  // mounted when the selection changes, so with a flag the field would open for the next layer
  // too. With "1:2" stored, `adding === id` is false as soon as "1:3" is selected.
  const [adding, setAdding] = useState<string | null>(null)
  // This return has to stay below the hooks, because React needs them to run in the same order on
  // every render.
  if (!input) return <EmptyState title={t("This layer can't be inspected")} />
  const { node } = input
  const name = node.name || t(layerTypeLabel(node))
  const markable = canHaveStatus(ed, id)
  // Without a workflow, the header shows no status tag and the menu entry for comparing changes is
  // disabled.
  const workflow = statusIn(node.pluginData, readDevStatus(node.sectionStatusInfo?.status))
  // The entries depend on the layer and the user. The edit time is a header with a separator, and
  // both are left out if there is no time to show. Adding a link needs a source with Dev Mode as
  // well as permission to edit dev resources.
  const entries = (): MenuEntry[] => {
    const edited = editedAgo(node.editInfo?.lastEditedAt)
    return [
      ...(edited ? [{ header: edited }, '-' as const] : []),
      { id: 'name', label: t('Copy layer name') },
      ...(markable ? [{ id: 'compare', label: t('Compare changes'), disabled: !workflow }] : []),
      ...(ed.source.devMode && canEditDevResources(ed)
        ? [{ id: 'link', label: t('Add a dev resource link') }]
        : []),
    ]
  }
  return (
    <>
      <header className="dev-head">
        <div className="dev-head-name">
          <h2 title={name}>
            <CopyButton text={name}>{name}</CopyButton>
          </h2>
          {fileKeyOf(ed) !== null && (
            <IconButton
              icon="24.link"
              label={t('Copy link')}
              onClick={() => void runEditorCommand(ed, 'edit.copy-link')}
            />
          )}
          {markable && (
            <IconButton
              icon="24.dev-brackets"
              label={t('Set status')}
              onClick={({ currentTarget }) => openStatusMenu(ed, id, boundsOfElement(currentTarget))}
            />
          )}
          <MenuButton
            label={t('More options')}
            tooltip
            align="end"
            entries={entries}
            onSelect={(choice) => {
              // The last branch handles "compare", the only ID that is left. A new entry needs its
              // own branch before it, or choosing it would open the comparison.
              if (choice === 'name') void copyTextWithToast(node.name ?? '')
              else if (choice === 'link') setAdding(id)
              else ed.ui.set({ compare: { ref: id } })
            }}
          >
            <Icon name="24.more" />
          </MenuButton>
        </div>
        <p className="dev-head-kind">
          <Icon name={editorLayerIcon({ ...node, group: isGroup(node) } as LayerRowDetails)} />
          {t(layerTypeLabel(node))}
          {workflow && (
            <StatusTag
              workflow={workflow}
              status={statusOf(node)}
              onClick={(element) => openStatusMenu(ed, id, boundsOfElement(element))}
            />
          )}
        </p>
      </header>
      <McpSection id={id} />
      <LayerSections
        id={id}
        input={input}
        info={info}
        settings={settings}
        adding={adding === id}
        onAdding={(adds) => setAdding(adds ? id : null)}
      />
    </>
  )
}
