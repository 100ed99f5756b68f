/*
 * Draws the top of the panel for a selected main component, component set or variant. The kind of
 * the selection is worked out first and decides the rest: which buttons a table lists, whether
 * variant errors are looked up, and which section follows the header. For a variant, the name
 * field edits the set that contains it, while the section below still works on the variant itself.
 * Selected instances get nothing from this header. The entries of the "more" menu are ids of
 * editor commands, and choosing one runs that command.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  Icon,
  MenuButton,
  type MenuEntry,
  removeExtraSeparators,
  TextInput,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem, runEditorCommand } from '../../commands/index.ts'
import { componentSetOf, findVariantError, readLayerRecord } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor, useTopics } from '../../controller/hooks.ts'
import { booleanMenuEntries } from '../header/booleans.tsx'
import { type ComponentSelection, selectedComponent } from '../header/component-context.ts'
import { CommandButton, MultiEditToggle } from '../header/HeaderActions.tsx'
import type { SectionProps } from '../places.ts'
import { ComponentConfigurationPopover } from './ComponentConfigurationPopover.tsx'
import { CurrentVariantSection } from './CurrentVariantSection.tsx'
import { PropertiesSection } from './PropertiesSection.tsx'
import { usePopoverToggle } from './popover-toggle.ts'
import { VariantErrorMessage } from './VariantErrorMessage.tsx'
import './components.css'

type HeaderAction = 'multi-edit' | 'add-variant' | 'matching' | 'configuration' | 'more'

/**
 * Each list gives the buttons in the order they appear. Only sets and variants offer multi-edit,
 * and only a variant offers matching, while the configuration button is left out for a variant.
 */
const COMPONENT_HEADER_ACTIONS: Record<
  Exclude<ComponentSelection['kind'], 'instance'>,
  readonly HeaderAction[]
> = {
  component: ['add-variant', 'configuration', 'more'],
  set: ['multi-edit', 'add-variant', 'configuration', 'more'],
  variant: ['multi-edit', 'add-variant', 'matching', 'more'],
}

/** Header and properties of the selected main component, component set or variant. */
export function ComponentHeaderSection({ nodes }: SectionProps) {
  const ed = useEditor()
  // The records below are read directly from the editor while rendering, so these subscriptions
  // are what draws the header again after a change.
  useTopics(ed.store, 'selection', 'undo', 'structure')
  useDocumentVersion(-4)
  const selection = selectedComponent(ed, nodes)
  const node = selection && readLayerRecord(ed, selection.node.guid)
  // This return has to stay below the hooks above, which must run in the same order on each
  // render. It also narrows the kind, so that the lookup in the button table can't meet an
  // instance.
  if (!node || selection.kind === 'instance') return null
  const { kind } = selection
  // A selected set is its own set, a variant uses the set around it, and a plain component has
  // none. `owner` then falls back to the node itself.
  const set = kind === 'set' ? node : kind === 'variant' ? componentSetOf(ed, node) : null
  const owner = set ?? node
  // Only sets and variants are checked, because a plain component has no sibling variants to
  // conflict with.
  const error = kind === 'component' ? null : findVariantError(ed, { kind, ref: node.guid })
  return (
    <div className="component-head" data-component={kind}>
      <header className="design-header">
        <ComponentNameField node={owner} />
        <span className="design-actions">
          {COMPONENT_HEADER_ACTIONS[kind].map((action) => (
            <HeaderActionButton key={action} action={action} owner={owner} set={set} />
          ))}
        </span>
      </header>
      {error && <VariantErrorMessage isSet={kind === 'set'} {...error} />}
      {kind === 'variant' && set ? (
        <CurrentVariantSection variant={node} set={set} />
      ) : (
        <PropertiesSection key={node.guid} owner={node} />
      )}
    </div>
  )
}

function HeaderActionButton({
  action,
  owner,
  set,
}: {
  action: HeaderAction
  owner: NodeRecord
  set: NodeRecord | null
}) {
  // The switch handles each member of `HeaderAction`. A new action needs a case here and a place
  // in the table above.
  switch (action) {
    case 'multi-edit':
      // Draws nothing when no set was found around the variant.
      return set && <MultiEditToggle set={set.guid} />
    case 'add-variant':
      return <CommandButton id="object.add-variant" icon="24.add-variant.small" />
    case 'matching':
      return <CommandButton id="edit.select-matching" icon="24.select-matching.small" />
    case 'configuration':
      return <ConfigurationButton owner={owner} />
    case 'more':
      return <ComponentMoreButton />
  }
}

function ConfigurationButton({ owner }: { owner: NodeRecord }) {
  const t = useT()
  // `anchor` is both the open state and the position: null while the popover is closed, otherwise
  // the clicked button.
  const [anchor, toggle, close] = usePopoverToggle()
  return (
    <>
      <ToggleIconButton
        icon="24.adjust.small"
        label={t('Component configuration')}
        pressed={anchor !== null}
        onClick={(event) => toggle(event.currentTarget)}
      />
      {anchor && <ComponentConfigurationPopover owner={owner} anchor={anchor} onClose={close} />}
    </>
  )
}

function ComponentNameField({ node }: { node: NodeRecord }) {
  const t = useT()
  const ed = useEditor()
  return (
    <TextInput
      key={node.guid}
      className="component-name"
      variant="ghost"
      label={t('Component name')}
      value={node.name ?? ''}
      onCommit={(text) => {
        // Typing " Card " gives "Card". If the layer already has that name, nothing is written.
        const name = text.trim()
        // ignore an empty name: users couldn't tell unnamed components apart
        if (name && name !== node.name) ed.setProps([node.guid], { name }, 'Rename')
      }}
    />
  )
}

function createMoreActionsMenu(ed: EditorController, t: (text: string) => string): MenuEntry[] {
  // Returns a list of one or no entries, so a command that isn't registered simply drops out of
  // its group.
  const commandEntries = (id: string, label?: string) =>
    COMMANDS_BY_ID.has(id) ? [createCommandMenuItem(ed, id, label)] : []
  const groups: MenuEntry[][] = [
    commandEntries('object.mark-ready-for-dev', 'Toggle ready for dev status'),
    commandEntries('object.use-as-mask'),
    booleanMenuEntries(ed, false, t),
  ]
  // Keeps separators, which are plain strings, and objects without an id. Only entries with an id
  // that are disabled are dropped.
  const isUsable = (entry: MenuEntry) => typeof entry !== 'object' || !('id' in entry) || !entry.disabled
  // A separator is put before each group, even one that ends up empty. The cleanup has to remove
  // the leftovers, or the length check below would never find an empty list.
  const entries = removeExtraSeparators(
    groups.flatMap((group): MenuEntry[] => ['-', ...group.filter(isUsable)]),
  )
  return entries.length > 0 ? entries : [{ id: 'none', label: t('No actions'), disabled: true }]
}

/**
 * The id of the chosen entry goes straight to `runEditorCommand`, so entries added to this menu
 * need command ids.
 */
function ComponentMoreButton() {
  const t = useT()
  const ed = useEditor()
  return (
    <MenuButton
      className="ds-icon-button"
      label={t('More actions')}
      tooltip
      align="end"
      entries={() => createMoreActionsMenu(ed, t)}
      onSelect={(id) => void runEditorCommand(ed, id)}
    >
      <Icon name="24.more" />
    </MenuButton>
  )
}
