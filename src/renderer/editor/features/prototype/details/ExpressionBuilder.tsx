/*
 * Builds a condition from a list of finished pieces and the word that is still being typed. `type`
 * moves finished words into `pieces`, and the rest filters the list of variables. Enter inserts
 * the highlighted variable, or commits if there is none; Escape and closing the popover commit
 * too. A commit parses all pieces together, and if that fails, `onCommit` isn't called and the
 * popover stays open with the error.
 */
import { type KeyboardEvent, useRef, useState } from 'react'
import {
  type ExpressionSegment,
  type ExpressionVariable,
  parseSegments,
} from '../../../../../shared/prototype/expressions/index.ts'
import type { EngineVariableData } from '../../../../../shared/schema/index.ts'
import { normalizeForSearch } from '../../../../../shared/store/browse.ts'
import type { VarType } from '../../../../../shared/variables/values.ts'
import { Button, Icon, Popover, useT } from '../../../../design/index.ts'
import { useEditor } from '../../../controller/hooks.ts'
import { VAR_TYPE_ICON } from '../../../panel/variables/asset-icons.tsx'
import { ExpressionPieces } from './ExpressionPieces.tsx'
import { finishedWords, suggestedNameIndex } from './expression-typing.ts'

/**
 * Words are lowercased before the lookup, so entries must be in lower case: `AND` is found as
 * `and`.
 */
const OPERATORS: ReadonlySet<string> = new Set([
  'and',
  'or',
  '==',
  '!=',
  '<',
  '<=',
  '>',
  '>=',
  '+',
  '-',
  '*',
  '/',
  '!',
  '(',
  ')',
])
/**
 * Limits how many buttons are rendered. It applies after filtering, so typing a name can still
 * bring up a variable beyond the limit.
 */
const MAX_LISTED = 200

interface Props {
  anchor: DOMRect
  initial: readonly ExpressionSegment[]
  variables: readonly ExpressionVariable[]
  onCommit: (data: EngineVariableData) => void
  onClose: () => void
}

/** A popover for entering a condition. The user types it, and can insert variables from a list. */
export function ExpressionBuilder({ anchor, initial, variables, onCommit, onClose }: Props) {
  const t = useT()
  const ed = useEditor()
  const input = useRef<HTMLInputElement>(null)
  const [pieces, setPieces] = useState(initial)
  const [typed, setTyped] = useState('')
  /** Index of the variable that the user has reached with the arrow keys, or null if they haven't used them. */
  const [cursor, setCursor] = useState<number | null>(null)
  const [error, setError] = useState('')

  const query = normalizeForSearch(typed.trim())
  const listed = variables.filter(({ name }) => normalizeForSearch(name).includes(query)).slice(0, MAX_LISTED)
  // highlight no variable as long as nothing is typed, so that Enter completes the condition
  const matches = query ? listed : []
  const names = matches.map(({ name }) => name)
  // Without matches this is at most -1, which leaves `active` undefined, so Enter commits instead
  // of inserting.
  const at = Math.min(cursor ?? suggestedNameIndex(typed, names), matches.length - 1)
  const active = matches[at]

  // The highlight and the error are reset with each change, because they refer to the previous
  // expression.
  const setExpression = (next: readonly ExpressionSegment[], text = '') => {
    setPieces(next)
    setTyped(text)
    setCursor(null)
    setError('')
  }
  // The piece takes the place of the typed text, which is cleared. A click on the list may have
  // moved the focus, so it goes back to the input.
  const insertVariable = ({ id, name }: ExpressionVariable) => {
    setExpression([...pieces, { kind: 'var', text: name, id }])
    input.current?.focus()
  }
  // Names must match exactly, including case, and come before operators: if a variable is called
  // `and`, the typed word becomes that variable.
  const pieceOf = (word: string): ExpressionSegment => {
    const named = variables.filter(({ name }) => name === word)
    // several variables can have this name; take the first one, as users can choose another from the list
    if (named.length > 0) return { kind: 'var', text: word, id: named[0]!.id }
    return { kind: OPERATORS.has(word.toLowerCase()) ? 'op' : 'text', text: word }
  }
  // Finished words become pieces and empty the input. Otherwise the text stays there without its
  // leading spaces.
  const type = (text: string) => {
    const words = finishedWords(text)
    if (words.length > 0) setExpression([...pieces, ...words.map(pieceOf)])
    else setExpression(pieces, text.trimStart())
  }
  const commit = () => {
    // The last word counts even without a space after it. If there is none, this must be `pieces`
    // itself and not a copy, because the check below compares arrays by identity.
    const all = typed.trim() ? [...pieces, { kind: 'text' as const, text: typed.trim() }] : pieces
    // don't write an unchanged condition: its stored form may contain something that can't be parsed
    if (all.length === 0 || all === initial) return onClose()
    const parsed = parseSegments(all, variables)
    if (parsed.ok) onCommit(parsed.data)
    else setError(parsed.error)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing text, Enter and the arrow keys belong to it and mustn't
    // insert or commit anything.
    if (event.nativeEvent.isComposing) return
    if ((event.key === 'ArrowDown' || event.key === 'ArrowUp') && matches.length > 0) {
      const step = event.key === 'ArrowDown' ? 1 : -1
      // Stops at both ends instead of wrapping: with three matches, index 2 stays 2 on ArrowDown.
      setCursor(Math.min(matches.length - 1, Math.max(0, at + step)))
    } else if (event.key === 'Enter') {
      if (active) insertVariable(active)
      else commit()
    } else if (event.key === 'Backspace' && !typed && pieces.length > 0) {
      const last = pieces.at(-1)!
      // A variable is removed as a whole. Other pieces return to the input without their last
      // character, so `<=` becomes `<`.
      setExpression(pieces.slice(0, -1), last.kind === 'var' ? '' : last.text.slice(0, -1))
    } else if (event.key === 'Escape') commit()
    else return
    // Keys that aren't handled have returned by now and reach the input as usual. A handled key is
    // kept from later listeners, so that one press doesn't have two effects.
    event.preventDefault()
    event.stopPropagation()
    event.nativeEvent.stopImmediatePropagation()
  }
  return (
    <Popover
      anchor={anchor}
      placement="bottom-start"
      gap={0}
      width={258}
      label={t('Expression builder')}
      onClose={commit}
    >
      <div
        className="expression-line"
        data-invalid={error ? '' : undefined}
        onPointerDown={(event) => {
          // Inside the input, the browser must place the caret. Elsewhere on the line, its default
          // would take the focus away from the input.
          if (event.target === input.current) return
          event.preventDefault()
          input.current?.focus()
        }}
      >
        <span className="expression-prefix">{t('if')}</span>
        <ExpressionPieces pieces={pieces} variables={variables} />
        <input
          ref={input}
          data-autofocus=""
          spellCheck={false}
          aria-label={t('Expression')}
          placeholder={pieces.length > 0 ? '' : t('Write condition')}
          value={typed}
          onChange={({ target }) => type(target.value)}
          onKeyDown={onKeyDown}
        />
      </div>
      {error && (
        <p role="alert" className="expression-error">
          {error}
        </p>
      )}
      <div className="expression-variables" role="listbox" aria-label={t('Variables')}>
        {listed.map((variable) => (
          <button
            key={variable.id}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={variable === active}
            onClick={() => insertVariable(variable)}
          >
            <Icon name={VAR_TYPE_ICON[variable.type as VarType] ?? '16.variable'} />
            <span>{variable.name}</span>
          </button>
        ))}
      </div>
      {variables.length === 0 && (
        <div className="expression-create">
          <Button
            fullWidth
            onClick={() => {
              onClose()
              ed.ui.set({ variablesOpen: true })
            }}
          >
            {t('Create variable')}
          </Button>
        </div>
      )}
    </Popover>
  )
}
