/*
 * Shows a searchable grid of emoji in a panel placed next to an anchor element. A press outside
 * the panel or Escape closes it through document-wide listeners, while a chosen emoji goes to the
 * owner through a callback. The query decides what the body holds: search results if it has text,
 * otherwise the frequent emoji followed by the categories.
 */
import { useEffect, useRef, useState } from 'react'
import {
  CATEGORIES,
  emojiName,
  emojiPickerPosition,
  FREQUENT,
  searchEmoji,
} from '../../../../shared/comments/emoji.ts'
import { moveFocusByKey, Portal, SearchField, useT } from '../../../design/index.ts'

interface EmojiPickerProps {
  anchor: Element | null
  /**
   * Picking doesn't close the panel, so the owner must stop rendering it if one emoji is enough.
   */
  onPick: (emoji: string) => void
  onClose: () => void
}

export function EmojiPicker({ anchor, onPick, onClose }: EmojiPickerProps) {
  const t = useT()
  const panel = useRef<HTMLDivElement>(null)
  // The initializer runs only on mount, so the panel keeps its first position even if the anchor
  // moves later.
  const [place] = useState(() =>
    emojiPickerPosition(anchor?.getBoundingClientRect() ?? null, { width: innerWidth, height: innerHeight }),
  )
  const [query, setQuery] = useState('')
  // Holds the latest callback, so that the listeners below needn't be registered again when the
  // owner passes a new function on each render.
  const close = useRef(onClose)
  close.current = onClose
  useEffect(() => {
    const press = ({ target }: PointerEvent) => {
      // Presses on the anchor are ignored because its own click toggles the picker: closing here
      // first would make that click open it again.
      if (!(target instanceof Node) || panel.current?.contains(target) || anchor?.contains(target)) return
      close.current()
    }
    const key = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      // The listener runs in the capture phase on the document, so Escape closes only the picker
      // and doesn't reach the card around it.
      event.stopPropagation()
      event.preventDefault()
      close.current()
    }
    document.addEventListener('pointerdown', press, true)
    document.addEventListener('keydown', key, true)
    return () => {
      document.removeEventListener('pointerdown', press, true)
      document.removeEventListener('keydown', key, true)
    }
  }, [anchor])
  const grid = (emoji: readonly string[]) => (
    <div className="emoji-grid">
      {emoji.map((each) => (
        <button
          key={each}
          type="button"
          aria-label={emojiName(each)}
          title={emojiName(each)}
          onClick={() => onPick(each)}
        >
          {each}
        </button>
      ))}
    </div>
  )
  const found = searchEmoji(query)
  return (
    <Portal anchor={anchor}>
      <div
        ref={panel}
        className="emoji-picker"
        role="dialog"
        aria-label={t('Emoji picker')}
        style={place}
        onPointerDown={(event) => event.stopPropagation()}
      >
        <nav>
          {CATEGORIES.map(({ id, label, icon }) => (
            <button
              key={id}
              type="button"
              aria-label={t(label)}
              title={t(label)}
              onClick={() => {
                setQuery('')
                // The category sections aren't rendered during a search. Waiting for the next
                // frame lets the cleared query bring them back before one is looked up.
                requestAnimationFrame(() =>
                  panel.current?.querySelector(`[data-category="${id}"]`)?.scrollIntoView(),
                )
              }}
            >
              {icon}
            </button>
          ))}
        </nav>
        <SearchField
          autoFocus
          label={t('Search emoji')}
          placeholder={t('Search')}
          value={query}
          onChange={setQuery}
          onSubmit={() => query.trim() && found[0] && onPick(found[0])}
        />
        <div
          className="emoji-body"
          onKeyDown={(event) => void moveFocusByKey(event, 'button', () => true, 'horizontal')}
        >
          {query.trim() ? (
            found.length > 0 ? (
              grid(found)
            ) : (
              <p>{t('No emoji found')}</p>
            )
          ) : (
            <>
              <h3>{t('Frequently used')}</h3>
              {grid(FREQUENT)}
              {CATEGORIES.map(({ id, label, emoji }) => (
                <section key={id} data-category={id}>
                  <h3>{t(label)}</h3>
                  {grid(emoji.map(([each]) => each))}
                </section>
              ))}
            </>
          )}
        </div>
      </div>
    </Portal>
  )
}
