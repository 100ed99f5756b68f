/*
 * Edits the list of annotation categories in a dialog. Changes are collected in a local copy and
 * reach the file only when the user presses "Done"; closing the dialog in another way drops them.
 * On "Done", the categories are read again and merged with the local changes, using the list from
 * when the dialog opened as the common base.
 */
import { useState } from 'react'
import {
  CATEGORY_COLORS,
  type NoteCategory,
  unusedCategoryColor,
} from '../../../../../shared/dev/categories.ts'
import { mergeListChanges } from '../../../../../shared/form-changes.ts'
import type { AnnotationCategoryColor } from '../../../../../shared/schema/index.ts'
import { Button, Dialog, IconButton, Select, TextInput, useT } from '../../../../design/index.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import '../dev-mode.css'
import { readAnnotationCategories, storeAnnotationCategories } from './annotations.ts'
import './annotations.css'

/**
 * These are the source texts for translation and are passed to `t` where they are shown. The
 * record type requires a name for every color of the schema.
 */
const COLOR_NAMES: Readonly<Record<AnnotationCategoryColor, string>> = {
  GREEN: 'Green',
  BLUE: 'Blue',
  PURPLE: 'Purple',
  PINK: 'Pink',
  RED: 'Red',
  ORANGE: 'Orange',
  YELLOW: 'Yellow',
  GRAY: 'Gray',
}

/** Dialog that edits the file's categories for annotations. */
export function AnnotationCategories() {
  // The dialog is mounted only while it is open, so each opening starts from the file's current
  // categories.
  return useUi((ui) => ui.categoriesOpen === true) ? <CategoriesDialog /> : null
}

function CategoriesDialog() {
  const t = useT()
  const ed = useEditor()
  // The snapshot must stay as it was when the dialog opened, because the merge finds this user's
  // changes by comparing it with `list`. If the user renames one category while someone else adds
  // another, both changes can be kept.
  const [opened] = useState(() => readAnnotationCategories(ed))
  const [list, setList] = useState(opened)
  const close = () => ed.ui.set({ categoriesOpen: false })
  // Replaces one entry in a copy, so `opened` isn't changed along with it. An edited category
  // counts as custom, which means that its label is shown as written and no longer translated.
  const change = (at: number, fields: Partial<NoteCategory>) =>
    setList((now) => now.with(at, { ...now[at]!, ...fields, custom: true }))
  const colors = (Object.keys(CATEGORY_COLORS) as AnnotationCategoryColor[]).map((value) => ({
    value,
    label: t(COLOR_NAMES[value]),
  }))
  return (
    <Dialog
      title={t('Edit categories')}
      size="medium"
      open
      onClose={close}
      footer={
        <Button
          variant="primary"
          onClick={() => {
            // Apply only this user's changes, because others may have added categories in the meantime.
            storeAnnotationCategories(
              ed,
              mergeListChanges(readAnnotationCategories(ed), opened, list, ({ id }) => id),
            )
            close()
          }}
        >
          {t('Done')}
        </Button>
      }
    >
      <div className="dev-categories">
        {list.map(({ id, label, color, custom }, i) => {
          // Predefined categories have a translatable label, and custom ones show the user's own
          // text. The name field ignores blank and unchanged text, so merely leaving it doesn't
          // turn a predefined category into a custom one.
          const name = custom ? label : t(label)
          return (
            <div key={id ?? i}>
              <i style={{ background: CATEGORY_COLORS[color] }} />
              <Select
                label={t('Color')}
                width={120}
                value={color}
                options={colors}
                onChange={(next) => change(i, { color: next })}
              />
              <TextInput
                label={t('Category name')}
                value={name}
                onCommit={(text) => text.trim() && text.trim() !== name && change(i, { label: text.trim() })}
              />
              <IconButton
                icon="24.minus.small"
                label={t('Delete {name}', { name })}
                onClick={() => setList(list.toSpliced(i, 1))}
              />
            </div>
          )
        })}
        <Button
          variant="ghost"
          icon="24.plus.small"
          onClick={() => {
            // The color is chosen from the list as edited so far, including categories that
            // haven't been stored yet. The new entry has no id until then.
            const color = unusedCategoryColor(list)
            setList([...list, { id: null, preset: null, label: 'New category', color, custom: true }])
          }}
        >
          {t('Add category')}
        </Button>
      </div>
    </Dialog>
  )
}
