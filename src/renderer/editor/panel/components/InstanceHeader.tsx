/*
 * Draws the header for one selected instance, with its name, actions, the origin of its main
 * component and its property fields. The name is a button that opens the component picker, and a
 * choice there swaps the instance for the chosen component. The button below says where the main
 * component comes from and runs the command that goes to it. Both depend on the same lookup of the
 * main component, which can come back empty; the header then still appears and calls the component
 * missing.
 */
import type { KeyboardEvent } from 'react'
import { isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import { Icon, tooltipProps, useT } from '../../../design/index.ts'
import { COMMANDS_BY_ID, isEnabled, runEditorCommand } from '../../commands/index.ts'
import { nameWithoutFolders } from '../../components/labels.ts'
import { swapInstances } from '../../components/properties.ts'
import { componentInfoOf, locateMainComponent, readLayerRecord } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor, useTopics } from '../../controller/hooks.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { commonComponentContext } from '../header/component-context.ts'
import { CommandButton, MoreActionsButton, MultiEditToggle } from '../header/HeaderActions.tsx'
import { parentLayerOf } from '../hooks.ts'
import type { SectionProps } from '../places.ts'
import { BindPropertyButton } from './BindButton.tsx'
import { ComponentPicker } from './ComponentPicker.tsx'
import { InstanceProperties } from './InstanceProperties.tsx'
import { usePopoverToggle } from './popover-toggle.ts'
import './components.css'

const GO_TO_MAIN_COMMAND = 'object.go-to-main-component'

/**
 * Header of the panel while one instance is selected: its main component, and the values of its component properties.
 */
export function InstanceHeader({ nodes }: SectionProps) {
  const [node] = nodes
  const t = useT()
  const ed = useEditor()
  useTopics(ed.store, 'selection', 'undo')
  useDocumentVersion(-4)
  const [anchor, toggle, close] = usePopoverToggle()
  // An empty selection is handled only after the hooks, which must run on each render.
  if (!node) return null
  // Null if no main component is known for the instance. The picker then marks nothing as current.
  const main = componentInfoOf(ed, node.guid)?.main ?? null
  const { set } = commonComponentContext(ed, nodes)
  const parent = parentLayerOf(ed, node)
  // True only with a parent layer that isn't a section, and outside other instances. It decides
  // whether the button for selecting matching layers appears.
  const inFrame = parent !== null && parent.type !== 'SECTION' && !isIdInsideInstance(node.guid)
  // Opens the picker as soon as the key goes down. Without `preventDefault`, the browser would
  // also turn the key into a click, and the second toggle would close the picker again.
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    event.stopPropagation()
    toggle(event.currentTarget)
  }
  return (
    <div className="component-head" data-instance={node.guid}>
      <header className="design-header">
        <button
          type="button"
          className="design-kind"
          aria-label={`${t('Swap instance')}: ${nameWithoutFolders(node.name ?? '')}`}
          aria-expanded={anchor !== null}
          data-open={anchor ? '' : undefined}
          onClick={(event) => toggle(event.currentTarget)}
          onKeyDown={onKeyDown}
        >
          <span>{nameWithoutFolders(node.name ?? '')}</span>
          <Icon name="16.chevron.down" />
        </button>
        <span className="design-actions">
          <BindPropertyButton layer={node.guid} field="OVERRIDDEN_SYMBOL_ID" type="INSTANCE_SWAP" />
          {set && <MultiEditToggle set={set} />}
          {inFrame && <CommandButton id="edit.select-matching" icon="24.select-matching.small" />}
          <MoreActionsButton nodes={nodes} />
        </span>
      </header>
      <ComponentSourceButton ed={ed} main={main} />
      <InstanceProperties node={node} />
      {anchor && (
        <ComponentPicker
          anchor={anchor}
          title={t('Swap instance')}
          current={main?.ref ?? null}
          onPick={({ id }) => swapInstances(ed, [node.guid], id)}
          onClose={close}
        />
      )}
    </div>
  )
}

/**
 * The keys are the possible results of `locateMainComponent`. An instance without a main component
 * never gets this far and has its own label.
 */
const SOURCE_LABELS = {
  here: 'From this file',
  elsewhere: 'From another file',
  deleted: 'Deleted component',
} as const

function ComponentSourceButton({
  ed,
  main,
}: {
  ed: EditorController
  main: { ref: string; set?: string } | null
}) {
  const t = useT()
  const { names } = useLibraries()
  const command = COMMANDS_BY_ID.get(GO_TO_MAIN_COMMAND)
  // For a variant, the library is read from its set; a component without a set is looked up
  // directly.
  const library = main && readLayerRecord(ed, main.set ?? main.ref)?.sourceLibraryKey
  // The library is checked before the location, so a component copied from a library shows that
  // library's name and not "From this file". If the name isn't known, the general word "Library"
  // stands in.
  const source = !main
    ? t('Missing component')
    : library
      ? (names.get(library) ?? t('Library'))
      : t(SOURCE_LABELS[locateMainComponent(ed, main.ref)])
  // The fallback text is used if the command isn't registered, in which case the button is also
  // disabled.
  const label = t(command?.label ?? 'Go to main component')
  return (
    <button
      type="button"
      className="component-source"
      aria-label={label}
      disabled={!command || !isEnabled(ed, command)}
      onClick={() => void runEditorCommand(ed, GO_TO_MAIN_COMMAND)}
      {...tooltipProps(label)}
    >
      <span>{source}</span>
      {main && <Icon name="16.instance" />}
    </button>
  )
}
