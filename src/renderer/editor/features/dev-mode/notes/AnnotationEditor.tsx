/*
 * Edits one annotation of a layer in a popover: its text, its category and its pinned properties.
 * The stored annotation and the user's edits are kept apart and combined in each render, so
 * changes by others remain visible in untouched fields. Nothing is written while the user types.
 * The note is saved once, when the popover unmounts or the editor flushes before leaving, so every
 * way of closing leads through the same save function.
 */
import { useEffect, useRef, useState } from 'react'
import { CATEGORY_COLORS } from '../../../../../shared/dev/categories.ts'
import {
  annotatablePropertiesOf,
  formatAnnotationProperty,
  type Note,
} from '../../../../../shared/dev/notes.ts'
import { tx } from '../../../../../shared/i18n/index.ts'
import {
  Button,
  IconButton,
  MenuButton,
  type MenuEntry,
  Popover,
  TextArea,
  useT,
} from '../../../../design/index.ts'
import type { FlushReason } from '../../../controller/controller.ts'
import { useEditor, useNodes, useUi } from '../../../controller/hooks.ts'
import type { EditorUiState } from '../../../controller/ui-state.ts'
import { useTrackedEntry } from '../../../panel/list-entries.ts'
import '../dev-mode.css'
import {
  decodeAnnotation,
  readAnnotationCategories,
  storeAnnotationCategories,
  storedAnnotationsOf,
  writeOrDeleteAnnotation,
} from './annotations.ts'
import './annotations.css'

/** Popover for writing or editing an annotation of a layer. */
export function AnnotationEditor() {
  const asked = useUi((ui) => ui.annotationEditor)
  // The key gives a request for another layer or position a new popover. The old one unmounts and
  // saves its edits, and the new one starts without them.
  return asked ? <AnnotationPopover key={`${asked.ref} ${asked.x} ${asked.y}`} asked={asked} /> : null
}

/**
 * A shared constant, so a layer without annotations passes the same array in every render.
 */
const NONE: readonly object[] = []
const EMPTY_NOTE: Note = { markdown: '', properties: [], categoryId: null }
/**
 * Can't clash with the other menu ids, which are an empty string or the position of a category.
 */
const EDIT_CATEGORIES = 'edit'

function AnnotationPopover({ asked: request }: { asked: NonNullable<EditorUiState['annotationEditor']> }) {
  const t = useT()
  const ed = useEditor()
  const { ref, x, y, width, height } = request
  const [node = null] = useNodes([ref])
  // Positions in the list can shift when others add or delete annotations. The tracked entry
  // follows the annotation that was asked for, and is missing for a new or deleted one.
  const entry = useTrackedEntry(request, request.index, node?.annotations ?? NONE)
  // Another user may change the annotation while the popover is open. Fields that this user hasn't edited then show the
  // new values. If the annotation is deleted, they keep their last values.
  const known = useRef(EMPTY_NOTE)
  if (entry) known.current = decodeAnnotation(node!.annotations![entry.index]!)
  // Holds only the fields that the user changed. If just the text was edited, the category still
  // comes from the stored annotation, even if someone else changes it meanwhile.
  const [edited, setEdited] = useState<Partial<Note>>({})
  const note = { ...known.current, ...edited }
  const change = (fields: Partial<Note>) => setEdited((now) => ({ ...now, ...fields }))
  const [categories, setCategories] = useState(() => readAnnotationCategories(ed))
  // The parent's stack mode is needed below, because it affects which properties can be pinned.
  const parent = node?.parentIndex && ed.engine.readNode(node.parentIndex.guid, { fields: ['stackMode'] })

  const close = () => {
    // Another request may have replaced this one already. Clearing the state then would close the
    // wrong popover.
    if (ed.ui.get().annotationEditor === request) ed.ui.set({ annotationEditor: null })
    ed.focusCanvas()
  }
  // Save the annotation however the popover closes, even if the whole file is closed.
  const isEdited = Object.keys(edited).length > 0
  // The effect below isn't set up again for each edit. Its functions read this ref to save the
  // newest values instead of those from the render in which they were created.
  const latest = useRef({ note, entry, isEdited })
  latest.current = { note, entry, isEdited }
  // Set once the annotation has been saved or deleted. Leaving the file saves first and then
  // unmounts the popover, which would otherwise write a second time.
  const isDone = useRef(false)
  useEffect(() => {
    const keep = () => {
      const { note, entry, isEdited } = latest.current
      // Without edits nothing is written, so opening and closing the popover leaves the file
      // unchanged and creates no empty annotation.
      if (!isEdited || isDone.current || ed.engine.destroyed) return
      isDone.current = true
      // The position is looked up in the list as it is stored now, not as it was last rendered.
      // Without a tracked entry, -1 is passed.
      writeOrDeleteAnnotation(ed, ref, entry?.placeIn(storedAnnotationsOf(ed, ref)) ?? -1, note)
    }
    const leave = async (why: FlushReason) => {
      // Other flushes can happen while the user is still writing, so they neither save the note
      // nor close the popover.
      if (why !== 'leave') return
      keep()
      close()
    }
    ed.beforeFlush.add(leave)
    return () => {
      ed.beforeFlush.delete(leave)
      // Runs when the popover unmounts, which covers the "Done" button, Escape and a request for
      // another layer.
      keep()
    }
  }, [ed, ref])
  // An index of 0 or more refers to an existing annotation. If it is deleted elsewhere, the
  // popover closes, unless this user has edits that would be lost. A new annotation has a negative
  // index and is never treated as deleted.
  const isGone = !entry && request.index >= 0 && !isEdited
  useEffect(() => {
    if (isGone) close()
  }, [isGone])
  if (!node || isGone) return null

  // The check for null keeps a note without a category from matching a predefined category that
  // has no id yet. The result is -1 both for no category and for one that no longer exists.
  const category = categories.findIndex(({ id }) => id !== null && id === note.categoryId)
  // Categories are identified by their position, because predefined ones may not have an id yet.
  // The entries are built by a function, not in advance.
  const kinds = (): MenuEntry[] => [
    { id: '', label: t('No category'), checked: category < 0 },
    ...categories.map(({ label, color, custom }, i) => ({
      id: String(i),
      label: custom ? label : t(label),
      swatch: CATEGORY_COLORS[color],
      checked: i === category,
    })),
    '-',
    { id: EDIT_CATEGORIES, label: t('Edit categories…') },
  ]
  const categorize = (choice: string) => {
    if (choice === EDIT_CATEGORIES) {
      // The popover closes to make room for the dialog. Edits made so far are saved when it
      // unmounts.
      ed.ui.set({ categoriesOpen: true })
      return close()
    }
    // Kept in a variable because `setCategories` doesn't change `categories` until the next
    // render. Choosing position "2" without an id stores the list, and the new id is then read
    // from position 2 of the returned list.
    let list = categories
    // Annotations refer to their category by its id. A predefined category only gets an id when it is stored, so store
    // it now.
    if (choice && !list[Number(choice)]?.id) setCategories((list = storeAnnotationCategories(ed, categories)))
    change({ categoryId: (choice && list[Number(choice)]?.id) || null })
  }
  const pinnable = annotatablePropertiesOf({ ...node, parentStackMode: parent?.stackMode ?? null })
  const pinned = new Set(note.properties)
  // Toggles one property. With a, b and c available and a and c pinned, pinning b gives a, b, c,
  // and choosing a instead gives only c. The result follows the order of `pinnable`, not the order
  // of the clicks.
  const pin = (type: string) => {
    change({ properties: pinnable.filter((each) => pinned.has(each) !== (each === type)) })
  }
  const shown = category < 0 ? null : categories[category]!
  return (
    <Popover
      label={t('Annotation')}
      placement="right-start"
      width={280}
      anchor={new DOMRect(x, y, width, height)}
      onClose={close}
      header={
        <MenuButton className="dev-note-kind" label={t('Category')} entries={kinds} onSelect={categorize}>
          <i style={{ background: shown ? CATEGORY_COLORS[shown.color] : undefined }} />
          {shown ? (shown.custom ? shown.label : t(shown.label)) : t('No category')}
        </MenuButton>
      }
      headerActions={
        entry && (
          <IconButton
            icon="24.trash"
            label={t('Delete annotation')}
            onClick={() => {
              // Mark the note as done before deleting it. Otherwise, unsaved edits would be
              // written when the popover unmounts, and the annotation would come back.
              isDone.current = true
              writeOrDeleteAnnotation(ed, ref, entry.placeIn(storedAnnotationsOf(ed, ref)), null)
              close()
            }}
          />
        )
      }
    >
      <div className="dev-note-editor">
        <TextArea
          data-autofocus=""
          label={t('Annotation')}
          placeholder={t('Add a note for developers')}
          minRows={3}
          maxRows={12}
          value={note.markdown}
          onChange={(markdown) => change({ markdown })}
          onExit={(reason) => (reason === 'enter' || reason === 'escape') && close()}
        />
        {note.properties.map((type) => {
          // The note stores only the type of the property. The value is formatted from the current
          // layer, so it follows changes to the design.
          const { label, value } = formatAnnotationProperty(type, node)
          return (
            <div key={type} className="dev-note-pin">
              <span>{tx('paint', label)}</span>
              <span>{value}</span>
              <IconButton
                icon="24.minus.small"
                label={t('Unpin {name}', { name: tx('paint', label) })}
                onClick={() => pin(type)}
              />
            </div>
          )
        })}
        <MenuButton
          className="dev-note-add"
          label={t('Pin a property')}
          entries={pinnable.map((type) => ({
            id: type,
            label: tx('paint', formatAnnotationProperty(type, node).label),
            checked: pinned.has(type),
          }))}
          onSelect={pin}
        >
          {t('Pin a property')}
        </MenuButton>
        <Button variant="primary" onClick={close}>
          {t('Done')}
        </Button>
      </div>
    </Popover>
  )
}
