/*
 * Lets the user turn a post into a template, in a dialog that is open while the UI state
 * `socialSaveTemplate` holds the post's id. The form keeps a draft: the name and the layer rows,
 * read from the document once when it mounts, and the further formats, which start empty. Nothing
 * is saved before the Save button passes this draft to `saveAsTemplate`. A failure is shown in the
 * banner and leaves the dialog open. A success clears the UI state, which unmounts the form, and
 * then shows a toast.
 */
import { useState } from 'react'
import {
  findFormat,
  formatsOfPlatform,
  isTextRole,
  PLATFORM_NAMES,
  PLATFORMS,
  ROLE_LABEL,
  SLOT_ROLES,
  type SlotRole,
} from '../../../../shared/social/index.ts'
import { errorText } from '../../../brands/brands-repository.ts'
import {
  Banner,
  Button,
  Dialog,
  Icon,
  IconButton,
  MenuButton,
  NumericInput,
  Select,
  showToast,
  TextInput,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { newStepRunner, readPost } from '../../social/post-data.ts'
import {
  type SlotChoice,
  saveAsTemplate,
  validateTemplateFrame,
} from '../../social/templates/save-template.ts'
import { countImageLayers, findUnassignedTexts, guessSlots } from '../../social/templates/slots.ts'

/** A dialog for saving a post as a template. It asks for a name, the purpose of each layer, and further formats. */
export function SaveTemplateDialog() {
  const post = useUi((ui) => ui.socialSaveTemplate)
  // The form reads the post only in its state initialisers, which run once per mount. The key
  // forces a new mount when the id changes; without it, the name and rows of the previous post
  // would stay in the form.
  return post ? <SaveTemplateForm key={post} post={post} /> : null
}

/**
 * The role menu's value for a layer that is left as it is. It never gets into a slot's `role`:
 * choosing it sets `on` to false instead.
 */
const NONE = ''

function SaveTemplateForm({ post }: { post: string }) {
  const t = useT()
  const ed = useEditor()
  // The post's own format is left out of the menu of further formats. If the post has no readable
  // data, this is undefined and the menu leaves out nothing on its account.
  const own = readPost(ed, post)?.formatId
  const [name, setName] = useState(() => ed.engine.readNode(post, { fields: ['name'] })?.name ?? '')
  // One row per layer, in the order of the list: first the layers whose role was guessed, switched
  // on, then the remaining texts, switched off. With two guessed slots and three other texts, the
  // form starts with five rows, and saving at once would pass on only two.
  const [slots, setSlots] = useState(() => {
    const found = guessSlots(ed, post)
    // A row needs a role even while it's off, because the menu offers only roles of the same kind,
    // text or not, as the current one. 'body' makes these rows offer the text roles and show the
    // field for the character limit.
    const others = findUnassignedTexts(ed, post, found).map((nodeId) => ({
      nodeId,
      role: 'body' as const,
      on: false,
    }))
    return [...found.map((slot) => ({ ...slot, on: true })), ...others].map(
      (slot): SlotChoice & { label: string; on: boolean } => {
        // The layer's name is read here only to label the row. A layer that can't be read gets an
        // empty label but keeps its row.
        const label = ed.engine.readNode(slot.nodeId, { fields: ['name'] })?.name ?? ''
        return { ...slot, label, locked: false, maxChars: null }
      },
    )
  })
  // Ids in the order they were added. The menu hides formats that are already in this list, so it
  // can't hold one twice. Menu entries of formats have ids such as `format:abc`, and `slice(7)`
  // cuts off the prefix; ids without it are ignored.
  const [formats, setFormats] = useState<readonly string[]>([])
  // The check runs once on the initial rows, so a post that can't become a template shows its
  // problem as soon as the dialog opens. Later texts come from `save`.
  const [problem, setProblem] = useState(() =>
    validateTemplateFrame(
      ed,
      post,
      slots.filter(({ on }) => on),
    ),
  )
  const [hasMore] = useState(() => countImageLayers(ed, post) > 1)
  // The hint about a single picture matters only if the post has several image layers. This is
  // worked out on each render, so the hint disappears or names another layer when the user changes
  // the roles.
  const picture = hasMore ? slots.find(({ on, role }) => on && role === 'picture') : undefined
  const close = () => {
    ed.ui.set({ socialSaveTemplate: null })
    ed.focusCanvas()
  }
  // Merges the patch into one row and keeps its other fields. Switching a row off sends only `{
  // on: false }`, so a limit of 80 characters and the lock are still there when the user picks a
  // role again.
  const change = (nodeId: string, patch: Partial<(typeof slots)[number]>) =>
    setSlots(slots.map((slot) => (slot.nodeId === nodeId ? { ...slot, ...patch } : slot)))
  const save = () => {
    // Rows that are off stay in the state but are left out here, so their layers get no slot.
    const chosen = slots.filter(({ on }) => on)
    try {
      // Saving can fail in two ways: `saveAsTemplate` returns an object with `error`, or something
      // throws. Both return early with the text in the banner, so the draft is kept and the user
      // can try again. A name of only spaces is trimmed to nothing and replaced by the translated
      // 'Template'.
      const saved = newStepRunner(ed)('Save as template', () =>
        saveAsTemplate(ed, post, { name: name.trim() || t('Template'), slots: chosen, formats }),
      )
      if ('error' in saved) return setProblem(saved.error)
    } catch (error) {
      return setProblem(errorText(error))
    }
    // Reached only after a successful save. The toast's action uses just `ed`, so it still works
    // after the form is gone.
    close()
    showToast({
      message: t('Saved as a template'),
      action: {
        label: t('Show templates'),
        onAction: () => ed.ui.set({ railTab: 'templates', variablesOpen: false }),
      },
    })
  }
  return (
    <Dialog
      open
      size="medium"
      title={t('Save as template')}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('Cancel')}</Button>
          <Button variant="primary" onClick={save}>
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="template-form">
        {problem && (
          <Banner tone="danger" role="alert">
            {problem}
          </Banner>
        )}
        <label>
          <span>{t('Name')}</span>
          <TextInput
            label={t('Name')}
            size="large"
            value={name}
            maxLength={200}
            autoFocus
            onChange={setName}
          />
        </label>
        <div>
          <span>{t('What each layer is for')}</span>
          <ul className="template-slots">
            {slots.map(({ nodeId, label, role, on, locked, maxChars }) => (
              <li key={nodeId}>
                <span>{label}</span>
                <Select
                  label={t('Role')}
                  width={132}
                  value={on ? role : NONE}
                  options={[
                    { value: NONE, label: t('Stays as it is') },
                    '-',
                    ...SLOT_ROLES.filter((each) => isTextRole(each) === isTextRole(role)).map((each) => ({
                      value: each,
                      label: t(ROLE_LABEL[each]),
                    })),
                  ]}
                  onChange={(next) =>
                    change(nodeId, next === NONE ? { on: false } : { on: true, role: next as SlotRole })
                  }
                />
                {isTextRole(role) ? (
                  <NumericInput
                    label={t('Most characters')}
                    placeholder={t('Any length')}
                    value={maxChars ?? null}
                    min={1}
                    precision={0}
                    disabled={!on}
                    onChange={(next) => change(nodeId, { maxChars: next })}
                    onClear={() => change(nodeId, { maxChars: null })}
                  />
                ) : (
                  <span />
                )}
                <ToggleIconButton
                  icon={locked ? '24.lock.small' : '24.unlock.small'}
                  label={t('Locked')}
                  pressed={locked === true}
                  disabled={!on}
                  onPressedChange={(next) => change(nodeId, { locked: next })}
                />
              </li>
            ))}
          </ul>
          {picture && (
            <p className="template-hint">
              {t('Tables and products fill one picture: {name}. Change the others in each post.', {
                name: picture.label,
              })}
            </p>
          )}
        </div>
        <div>
          <span>{t('Further formats')}</span>
          <div className="template-formats">
            {formats.map((id) => (
              <span key={id} className="template-format">
                {t(findFormat(id)!.name)}
                <IconButton
                  icon="16.close"
                  label={t('Remove {name}', { name: t(findFormat(id)!.name) })}
                  onClick={() => setFormats(formats.filter((each) => each !== id))}
                />
              </span>
            ))}
            <MenuButton
              label={t('Add format')}
              className="template-add"
              entries={PLATFORMS.map((platform) => ({
                id: platform,
                label: PLATFORM_NAMES[platform],
                items: formatsOfPlatform(platform)
                  .filter(({ id }) => id !== own && !formats.includes(id))
                  .map(({ id, name: label, width, height }) => ({
                    id: `format:${id}`,
                    label: t(label),
                    hint: `${width} × ${height}`,
                  })),
              }))}
              onSelect={(id) => id.startsWith('format:') && setFormats([...formats, id.slice(7)])}
            >
              <Icon name="24.plus.small" />
              {t('Add format')}
            </MenuButton>
          </div>
        </div>
      </div>
    </Dialog>
  )
}
