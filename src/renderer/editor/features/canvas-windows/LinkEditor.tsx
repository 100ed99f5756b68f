import { useRef, useState } from 'react'
import type { Box } from '../../../../shared/geometry/matrix.ts'
import { linkInputText, parseLinkTarget, readStoredLink, toStoredLink } from '../../../../shared/links.ts'
import { createPositionMapper } from '../../../../shared/text/alignment.ts'
import { Popover, TextInput, useT } from '../../../design/index.ts'
import { selectedTextIds } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { linkKeysOf } from '../../links/follow-link.ts'
import './canvas-windows.css'

/** The text layers that get the link. While a text is being edited, `range` is the part of it that becomes the link. */
interface LinkTargetText {
  refs: string[]
  range: { from: number; to: number } | null
  /** The text to which `range` refers. Other users may change the text before the link is saved. */
  text: string
}

const charactersOf = ({ engine }: EditorController, ref: string): string =>
  engine.readNode(ref, { fields: ['textData'] })?.textData?.characters ?? ''

function findTextsToLink(ed: EditorController): LinkTargetText {
  const edit = ed.engine.textEdit
  if (edit?.active) {
    const [from, to] = [edit.selStart ?? 0, edit.selEnd ?? 0].sort((a, b) => a - b) as [number, number]
    const range = to > from ? { from, to } : linkRangeAtCaret(ed, edit.ref, from)
    return { refs: [edit.ref], range, text: charactersOf(ed, edit.ref) }
  }
  return { refs: selectedTextIds(ed), range: null, text: '' }
}

/** Returns the range of the link that contains or touches the caret, or null if there is none. */
function linkRangeAtCaret(
  { engine }: EditorController,
  layerId: string,
  caret: number,
): LinkTargetText['range'] {
  const node = engine.readNode(layerId, { fields: ['textData', 'hyperlink'] })
  const { characters = '', characterStyleIDs = [], styleOverrideTable = [] } = node?.textData ?? {}
  const links = new Map(
    styleOverrideTable.map(({ styleID, hyperlink }) => [styleID, JSON.stringify(hyperlink)]),
  )
  const own = JSON.stringify(node?.hyperlink)
  const linkAt = (at: number) =>
    at < 0 || at >= characters.length ? undefined : (links.get(characterStyleIDs[at] ?? 0) ?? own)
  const link = linkAt(caret) ?? linkAt(caret - 1)
  if (!link) return null
  let [from, to] = [caret, caret]
  while (linkAt(from - 1) === link) from--
  while (linkAt(to) === link) to++
  return { from, to }
}

/** Returns the link that all of these texts have in common, or null if they have none or different ones. */
function commonLinkOf(ed: EditorController, { refs, range }: LinkTargetText) {
  const links = refs.map((ref) => {
    const length = ed.engine.readNode(ref, { fields: ['textData'] })?.textData?.characters?.length ?? 0
    const style = ed.engine.textRangeStyle(ref, range ?? { from: 0, to: length })
    return style?.mixed.includes('hyperlink') ? undefined : style?.values.hyperlink
  })
  const [first, ...others] = links
  const alike = others.every((link) => JSON.stringify(link) === JSON.stringify(first))
  return alike ? readStoredLink(first, linkKeysOf(ed)) : null
}

export function LinkEditor() {
  const at = useUi((ui) => ui.linkEditor)
  return at && <LinkEditorPopover at={at} />
}

function LinkEditorPopover({ at }: { at: Box }) {
  const t = useT()
  const ed = useEditor()
  // Read the text selection now, because it is lost when the link field gets the focus.
  const [linked] = useState(() => findTextsToLink(ed))
  const [current] = useState(() => commonLinkOf(ed, linked))
  /** The last input that wasn't a valid link, and how many invalid inputs there were. */
  const [unread, setUnread] = useState({ text: '', count: 0 })
  const failed = useRef(false)
  const close = () => {
    ed.ui.set({ linkEditor: null })
    ed.focusCanvas()
  }
  const write = (fields: Record<string, unknown>, label: string) => {
    const { refs, range, text } = linked
    const placeOf = createPositionMapper(text, range ? charactersOf(ed, refs[0]!) : text)
    const now = range && { from: placeOf(range.from), to: placeOf(range.to) }
    // The linked words were deleted in the meantime. Without a range, the whole text would become a link.
    if (now && now.from >= now.to) return
    ed.batch(label, () => {
      if (now) ed.engine.setStyleRange(now)
      ed.engine.setProps(refs, fields)
    })
  }
  /** Saves the link. Returns false if the input isn't a valid link, so that the field stays open. */
  const commit = (text: string): boolean => {
    if (linked.refs.length === 0) return true
    if (!text.trim()) {
      if (current) write({ hyperlink: null }, 'Remove link')
      return true
    }
    const target = parseLinkTarget(text, linkKeysOf(ed))
    if (!target) return false
    write(
      { hyperlink: toStoredLink(target), textDecoration: 'UNDERLINE' },
      current ? 'Edit link' : 'Create link',
    )
    return true
  }
  return (
    <Popover
      label={t('Link')}
      placement="top"
      arrow
      width={280}
      anchor={new DOMRect(at.x, at.y, at.width, at.height)}
      onClose={close}
    >
      <div className="link-editor">
        <TextInput
          key={unread.count}
          autoFocus
          label={t('Link')}
          placeholder={t('Paste or type a link')}
          value={unread.text || (current ? linkInputText(current) : '')}
          invalid={unread.count > 0}
          onCommit={(text) => {
            failed.current = !commit(text)
            if (failed.current) setUnread(({ count }) => ({ text, count: count + 1 }))
          }}
          onExit={(exit) => {
            if (exit === 'escape' || !failed.current) close()
          }}
        />
        {unread.count > 0 && <p role="alert">{t("This isn't a link to a page or a layer")}</p>}
      </div>
    </Popover>
  )
}
