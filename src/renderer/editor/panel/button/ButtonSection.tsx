/*
 * Shows the links of a button layer, if it is the only layer selected, and lets the user add and
 * remove them. The links are read from the layer on each render and not copied into state. Adding
 * and removing both build a new list and write it as a whole; the only local state is whether the
 * input for a new link is open.
 */
import { useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { timing } from '../../../../shared/design/tokens.ts'
import {
  Icon,
  IconButton,
  PanelSection,
  showToast,
  TextInput,
  tooltipProps,
  useT,
} from '../../../design/index.ts'
import { COMMANDS_BY_ID, shortcutOf } from '../../commands/index.ts'
import { useEditor, useNodes } from '../../controller/hooks.ts'
import {
  type ButtonLink,
  createButtonLink,
  describeButtonLink,
  readButton,
  writeButton,
} from '../../links/navigation-buttons.ts'
import type { ShownFields } from '../shown-fields.ts'

export function ButtonSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  // The key remounts the list when another layer is selected, so an input left open does not carry
  // over to that layer.
  const [node, more] = nodes
  return node && !more ? <ButtonLinks key={node.guid} id={node.guid} /> : null
}
ButtonSection.shows = {} satisfies ShownFields

function ButtonLinks({ id }: { id: string }) {
  const t = useT()
  const ed = useEditor()
  const [node] = useNodes([id])
  const [adding, setAdding] = useState(false)
  const button = node && readButton(node)
  // Covers both a layer that is gone and one that holds no button data. The hooks stay above this
  // return.
  if (!button) return null
  // Nothing here prevents duplicates, so a link is identified by its position: removing index 1
  // from A, A, B leaves A, B.
  const { links } = button
  const write = (next: ButtonLink[], label: string) => writeButton(ed, id, { links: next }, label)
  const add = (text: string) => {
    // Closes the input first, whatever the text is. Blank text then ends the adding without a
    // message, and text that gives no link leads to the error toast.
    setAdding(false)
    if (!text.trim()) return
    const link = createButtonLink(ed, text)
    if (link) write([...links, link], 'Add button link')
    else {
      const copy = COMMANDS_BY_ID.get('edit.copy-link')
      // Without the command or a shortcut for it, the message names the command in words.
      const keys = (copy && shortcutOf(copy)) ?? t('Copy link to selection')
      showToast({
        message: t('Paste a layer’s link ({keys}) or a website’s address', { keys }),
        kind: 'error',
        duration: timing.toastLong,
      })
    }
  }
  return (
    <PanelSection
      title={t('Button')}
      empty={links.length === 0 && !adding}
      actions={<IconButton icon="24.plus.small" label={t('Add link')} onClick={() => setAdding(true)} />}
    >
      {(links.length > 0 || adding) && (
        <div className="design-links">
          {links.map((link, at) => {
            const { target, label } = describeButtonLink(ed, link)
            return (
              <div key={at} className="design-link" {...tooltipProps(link.link)}>
                <Icon name={target?.kind === 'url' ? '16.external' : '16.link'} />
                <span>{label}</span>
                <IconButton
                  icon="24.minus.small"
                  tone="secondary"
                  label={t('Remove')}
                  onClick={() =>
                    write(
                      links.filter((_, other) => other !== at),
                      'Remove button link',
                    )
                  }
                />
              </div>
            )
          })}
          {adding && (
            <TextInput
              autoFocus
              label={t('Link')}
              value=""
              placeholder={t('Paste a layer’s link or a website')}
              onCommit={add}
              onExit={(reason) => reason === 'escape' && setAdding(false)}
            />
          )}
        </div>
      )}
    </PanelSection>
  )
}
