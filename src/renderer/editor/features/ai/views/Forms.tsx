/*
 * Provides a prompt field with a submit button, and a searchable language list in which one line
 * is highlighted. Both catch keys in the capture phase on their outer element, so they act before
 * the field inside and stop the keys they use from going further. The text, the query and the
 * highlighted position are local state; results leave through the parent's callbacks.
 */
import { type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import { Button, ScrollArea, SearchField, TextArea, useT } from '../../../../design/index.ts'
import { findLanguages } from './languages.ts'

interface PromptFormProps {
  placeholder: string
  button: string
  /**
   * If false, the button also works with an empty field, and `onSubmit` then receives an empty
   * string.
   */
  required: boolean
  /** The initial text: what the user typed when the form was last open. */
  typed?: string
  onType?: (text: string) => void
  onSubmit: (text: string) => void
  /** Further controls between the text field and the button. */
  children?: ReactNode
}

/** A text field for instructions to the AI, with a button that starts the action. */
export function PromptForm({
  placeholder,
  button,
  required,
  typed = '',
  onType,
  onSubmit,
  children,
}: PromptFormProps) {
  const [text, setText] = useState(typed)
  const words = text.trim()
  const canSubmit = !required || words !== ''
  const onKeyDownCapture = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, repeat, nativeEvent } = event
    // During composition, Enter confirms the characters of an input method and must not submit.
    if (key !== 'Enter' || !(ctrlKey || metaKey) || nativeEvent.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    // The key is already consumed here, so holding it down or pressing it in an empty required
    // field does nothing.
    if (canSubmit && !repeat) onSubmit(words)
  }
  return (
    <div className="ai-form" onKeyDownCapture={onKeyDownCapture}>
      <TextArea
        autoFocus
        label={placeholder}
        placeholder={placeholder}
        minRows={3}
        maxRows={6}
        value={text}
        onChange={(next) => {
          setText(next)
          onType?.(next)
        }}
      />
      {children}
      <Button variant="primary" fullWidth disabled={!canSubmit} onClick={() => onSubmit(words)}>
        {button}
      </Button>
    </div>
  )
}

/** A list of languages with a search field. `onPick` receives the English name of the chosen language. */
export function LanguageList({ onPick }: { onPick: (language: string) => void }) {
  const t = useT()
  const id = useId()
  const [query, setQuery] = useState('')
  const [active, setActive] = useState(0)
  const found = findLanguages(query)
  // Keeps the position inside the list: `active` 5 with 3 matches would give 2. Without matches it
  // is -1, so `found[current]` is undefined and nothing is highlighted or picked.
  const current = Math.min(active, found.length - 1)
  const onKeyDownCapture = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    const by = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
    // Stops at both ends instead of wrapping: with 10 matches, arrow down on position 9 gives
    // min(9, 10) and stays at 9.
    if (by) setActive(Math.max(0, Math.min(found.length - 1, current + by)))
    else if (event.key !== 'Enter' || event.repeat || !(event.target instanceof HTMLInputElement)) return
    else if (found[current]) onPick(found[current].english)
    // Reached for the arrow keys and for Enter in the search field, even without a match. Other
    // keys have returned above and still reach the field.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div className="ai-languages" onKeyDownCapture={onKeyDownCapture}>
      <SearchField
        autoFocus
        value={query}
        onChange={(text) => {
          setQuery(text)
          setActive(0)
        }}
        label={t('Search languages')}
        placeholder={t('Search languages')}
        list={{ id, active: found[current] && `${id}-${current}` }}
      />
      <ScrollArea className="ai-languages-scroll">
        <div id={id} role="listbox" aria-label={t('Languages')}>
          {found.map(({ code, english, name }, i) => (
            <div
              key={code}
              id={`${id}-${i}`}
              ref={i === current ? (line) => line?.scrollIntoView({ block: 'nearest' }) : undefined}
              role="option"
              aria-selected={i === current}
              className="actions-line"
              onPointerMove={i === current ? undefined : () => setActive(i)}
              onClick={() => onPick(english)}
            >
              {name}
            </div>
          ))}
        </div>
        {found.length === 0 && <p className="ai-quiet">{t('No languages match')}</p>}
      </ScrollArea>
    </div>
  )
}
