/*
 * Shows the property rows of a component or set, with the exposed nested instances below them, and
 * routes their actions to the functions that change the document. Rows hold no state of their own:
 * which property is edited, renamed, dragged or under a context menu is kept here and passed down.
 * The create menu either opens the property editor or toggles the exposure of an instance,
 * depending on the id of the chosen entry. Hovering a row outlines the layers bound to it on the
 * canvas, so code that removes a row or the section also clears that outline.
 */
import { type MouseEvent, useEffect, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { sortPropertyDefs } from '../../../../shared/components/properties.ts'
import {
  type DefLike,
  type VariantProperty,
  variantProperties,
} from '../../../../shared/components/variants.ts'
import { isComponentSet } from '../../../../shared/document/layer-kinds.ts'
import type { ComponentPropType } from '../../../../shared/schema/index.ts'
import { ContextMenu, Icon, MenuButton, type MenuEntry, PanelSection, useT } from '../../../design/index.ts'
import { protectSelectedLayers } from '../../commands/index.ts'
import type { PropertyDef } from '../../components/instance-model.ts'
import { nameWithoutFolders, PROPERTY_ICON, PROPERTY_TYPE_LABEL } from '../../components/labels.ts'
import {
  canAddProperties,
  deleteProperty,
  distinctNestedInstancesOf,
  hasPropertiesToExpose,
  layerIdsBoundToProperty,
  reorderProperty,
  setInstanceExposed,
  updateProperty,
  usedPropertyIds,
} from '../../components/properties.ts'
import { componentName, variantsOf } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { PropertyDefinitionRow } from './PropertyDefinitionRow.tsx'
import { PropertyEditor, type PropertyTarget } from './PropertyEditor.tsx'
import { usePropertyDrag } from './property-drag.ts'
import { formatPropertyNumber } from './value-fields.tsx'

/** Types in the menu "Create property", in the order of the menu. */
const ADD_TYPES: readonly ComponentPropType[] = ['VARIANT', 'TEXT', 'BOOL', 'INSTANCE_SWAP', 'NUMBER', 'SLOT']
/**
 * Tells instance entries from property types, since both arrive as plain ids in the same select
 * handler. An instance with guid `a` gets the id `expose:a`, and slicing off the prefix gives `a`
 * back.
 */
const EXPOSE_PREFIX = 'expose:'

/**
 * Builds entries whose ids `choose` understands: a bare property type, or the prefix plus an
 * instance guid.
 */
function createAddPropertyMenu(
  ed: EditorController,
  owner: NodeRecord,
  nestedInstances: readonly NodeRecord[],
  t: (text: string) => string,
): MenuEntry[] {
  // Blocks just the creation entries. Exposing has its own conditions: there must be a nested
  // instance, and that instance must have properties to expose.
  const disabled = !canAddProperties(ed, owner.guid)
  return [
    { header: t('Create property') },
    ...ADD_TYPES.map((type) => ({
      id: type,
      label: t(PROPERTY_TYPE_LABEL[type]),
      icon: PROPERTY_ICON[type],
      disabled,
    })),
    '-',
    { header: t('Expose properties from') },
    {
      id: 'nested',
      label: t('Nested instances'),
      icon: '16.instance',
      disabled: nestedInstances.length === 0,
      items: nestedInstances.map(({ guid, name = '', propsAreBubbled }) => ({
        id: EXPOSE_PREFIX + guid,
        label: nameWithoutFolders(name),
        checked: propsAreBubbled === true,
        disabled: !hasPropertiesToExpose(ed, guid),
      })),
    },
  ]
}

/** Returns a property's default value as a short text. For a variant property, lists all its values. */
function propertyValueSummary(
  ed: EditorController,
  { type, name, initialValue }: PropertyDef,
  variants: readonly VariantProperty[],
  t: (text: string) => string,
): string {
  switch (type) {
    case 'VARIANT':
      // Variants are matched by property name, not by id. Values Small and Large give `Small,
      // Large`, and an unknown name gives an empty text.
      return variants.find((each) => each.name === name)?.values.join(', ') ?? ''
    case 'BOOL':
      // A missing default counts as true, as it does for the switch in the property editor.
      return initialValue?.boolValue === false ? t('False') : t('True')
    case 'NUMBER':
      return formatPropertyNumber(initialValue?.floatValue)
    case 'INSTANCE_SWAP': {
      const main = initialValue?.guidValue
      // Without a main component, or when it has no name to show, the summary is empty and the row
      // leaves it out.
      return main ? (componentName(ed, main) ?? '') : ''
    }
    case 'SLOT':
      return ''
    // Covers text properties and definitions without a type, which the row also shows as text.
    default:
      return initialValue?.textValue?.characters ?? ''
  }
}

/**
 * `at` is in viewport coordinates, taken from the mouse event. Which key `of` has decides both the
 * menu's entry and what selecting it does.
 */
interface OpenContextMenu {
  at: { x: number; y: number }
  of: { def: PropertyDef } | { exposed: string }
}

/** Lists the properties of a component or component set, and the nested instances whose properties it exposes. */
export function PropertiesSection({ owner }: { owner: NodeRecord }) {
  const t = useT()
  const ed = useEditor()
  const createButton = useRef<HTMLSpanElement>(null)
  // A single state for both modes, so opening one editor replaces the other. The anchor is the
  // element the popover is placed at.
  const [editor, setEditor] = useState<{ target: PropertyTarget; anchor: Element } | null>(null)
  // Id of the property whose name is being edited in its row. A press on that row doesn't start a
  // drag, so the pointer can be used in the text field.
  const [renaming, setRenaming] = useState<string | null>(null)
  const [menu, setMenu] = useState<OpenContextMenu | null>(null)

  // The check for a destroyed engine matters for the cleanup below, which can run while the whole
  // editor is being torn down.
  const highlight = (refs: readonly string[]) => {
    if (!ed.engine.destroyed) ed.engine.setHover(refs)
  }
  // The empty dependency list limits this cleanup to unmounting, so the outline doesn't outlast
  // the section.
  useEffect(() => () => highlight([]), [])

  // The rows and the drag logic share this sorted list, so a drop position refers to the order the
  // user sees.
  const defs = sortPropertyDefs((owner.componentPropDefs ?? []) as DefLike[]) as PropertyDef[]
  const { drag, press } = usePropertyDrag(
    defs,
    () => highlight([]),
    (def, before) => reorderProperty(ed, owner.guid, def, before),
  )
  const drop = drag?.over
  // A single component has no variants to read, so the list stays empty and propertyValueSummary
  // finds no values.
  const variants = isComponentSet(owner) ? variantProperties(owner, variantsOf(ed, owner)) : []
  const used = usedPropertyIds(ed, owner.guid)
  const nested = distinctNestedInstancesOf(ed, owner.guid)
  // `nested` fills the create menu, where instances can be switched on, while this subset gets
  // rows in the list.
  const exposed = nested.filter(({ propsAreBubbled }) => propsAreBubbled)
  // A set has to keep one variant property. With two, either can be deleted; once one is gone the
  // count is 1 and the other is locked. Other types are never locked.
  const isLast = ({ type }: PropertyDef) =>
    type === 'VARIANT' && defs.filter((def) => def.type === 'VARIANT').length < 2
  const remove = (def: PropertyDef) => {
    // Checked again here because the Delete and Backspace keys in a row call this without looking
    // at `isLast`.
    if (isLast(def)) return
    // The popover and the outline may belong to the property about to go, so both are cleared
    // before the document changes.
    setEditor(null)
    highlight([])
    deleteProperty(ed, owner.guid, def)
    protectSelectedLayers(ed)
  }
  // Null while creating as well as while nothing is open. The popover below relies on this: a
  // create editor is shown regardless of `defs`, while an edit editor disappears once its property
  // is no longer in the list.
  const editing = editor?.target.mode === 'edit' ? editor.target.def.id : null
  const openMenu = (event: MouseEvent, of: OpenContextMenu['of']) => {
    // Keeps the browser's own context menu from opening over this one.
    event.preventDefault()
    event.stopPropagation()
    setMenu({ at: { x: event.clientX, y: event.clientY }, of })
  }
  // Handles both kinds of id from createAddPropertyMenu. The prefix has to be tested first,
  // because any other id is taken to be a property type.
  const choose = (id: string) => {
    if (id.startsWith(EXPOSE_PREFIX)) {
      const ref = id.slice(EXPOSE_PREFIX.length)
      // Choosing an instance toggles it: one that is already exposed is set to false, another to
      // true.
      setInstanceExposed(ed, ref, !exposed.some(({ guid }) => guid === ref))
    } else if (createButton.current)
      setEditor({ target: { mode: 'create', type: id as ComponentPropType }, anchor: createButton.current })
  }
  return (
    <PanelSection
      title={t('Properties')}
      empty={defs.length + exposed.length === 0}
      actions={
        <span ref={createButton} className="panel-add">
          <MenuButton
            className="ds-icon-button"
            label={t('Create property')}
            tooltip
            align="end"
            menuWidth={176}
            entries={() => createAddPropertyMenu(ed, owner, nested, t)}
            onSelect={choose}
            // outline the highlighted instance on the canvas, because nested instances can have equal names
            onHighlight={(id) =>
              ed.engine.setHover(id?.startsWith(EXPOSE_PREFIX) ? [id.slice(EXPOSE_PREFIX.length)] : [])
            }
          >
            <Icon name="24.plus.small" />
          </MenuButton>
        </span>
      }
    >
      {defs.length + exposed.length > 0 && (
        <div className="definition-list">
          {defs.map((def) => (
            <PropertyDefinitionRow
              key={def.id}
              def={def}
              summary={propertyValueSummary(ed, def, variants, t)}
              unused={!used.has(def.id ?? '')}
              isLast={isLast(def)}
              editing={editing === def.id}
              renaming={renaming === def.id}
              dragged={drag?.id === def.id}
              drop={drop?.id === def.id ? (drop?.after ? 'after' : 'before') : undefined}
              onPress={(event) => renaming !== def.id && press(event, def)}
              onHover={(over) => {
                // During a drag, hover changes are ignored, so rows passing under the pointer
                // don't outline their layers.
                if (!drag && def.type !== 'VARIANT')
                  highlight(over ? layerIdsBoundToProperty(ed, owner.guid, def.id ?? '') : [])
              }}
              onEdit={(anchor) =>
                setEditor(editing === def.id ? null : { target: { mode: 'edit', def }, anchor })
              }
              onRename={() => {
                // The first click of a double click has already toggled the editor, so it is
                // closed before the name becomes a text field.
                setEditor(null)
                setRenaming(def.id ?? null)
              }}
              onRenamed={(name) => {
                setRenaming(null)
                // Null, an empty name and an unchanged name end the renaming without writing to
                // the document.
                if (name && name !== def.name)
                  updateProperty(ed, owner.guid, def, { name }, 'Rename property')
              }}
              onDelete={() => remove(def)}
              onMenu={(event) => openMenu(event, { def })}
            />
          ))}
          {exposed.map(({ guid, name = '' }) => (
            <div
              key={guid}
              className="definition-row"
              data-exposed={name}
              onContextMenu={(event) => openMenu(event, { exposed: guid })}
            >
              <span className="definition-main">
                <Icon name="16.instance" />
                <span className="definition-name">{nameWithoutFolders(name)}</span>
              </span>
            </div>
          ))}
        </div>
      )}
      {menu && (
        <ContextMenu
          at={menu.at}
          entries={
            'def' in menu.of
              ? [{ id: 'delete', label: t('Delete property'), disabled: isLast(menu.of.def) }]
              : [{ id: 'stop', label: t('Stop exposing') }]
          }
          onSelect={() =>
            'def' in menu.of ? remove(menu.of.def) : setInstanceExposed(ed, menu.of.exposed, false)
          }
          onClose={() => setMenu(null)}
        />
      )}
      {editor && (!editing || defs.some(({ id }) => id === editing)) && (
        <PropertyEditor
          key={editing ?? 'new'}
          owner={owner}
          target={editor.target}
          anchor={editor.anchor}
          onClose={() => setEditor(null)}
        />
      )}
    </PanelSection>
  )
}
