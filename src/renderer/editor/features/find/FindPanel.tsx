/*
 * Shows the search field, the settings, the replace controls and the results of the editor's
 * finder. The finder does the searching and replacing: this code reads its results through a
 * subscription and the query and options from the UI state, and sends each change back through the
 * finder's methods. Changes that affect which layers are found also set "at" to -1, which means
 * that no result is current. Keys are handled in one place for the fields and the list, and
 * replacements go through one helper that reports what happened.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { t as say, tp } from '../../../../shared/i18n/index.ts'
import {
  Button,
  EmptyState,
  Icon,
  IconButton,
  MenuButton,
  type MenuEntry,
  SearchField,
  Select,
  showToast,
  TextInput,
  useT,
} from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import type { FindFilter } from '../../controller/ui-state.ts'
import './find.css'
import { FindResultList } from './FindResultList.tsx'
import { type Finder, finderOf } from './finder.ts'
import type { ReplaceResult } from './replace.ts'

/** Labels of the filters in English. They are translated when the menu opens. */
const FILTER_LABELS: readonly [FindFilter, string][] = [
  ['text', 'Text'],
  ['frame', 'Frames and groups'],
  ['component', 'Components'],
  ['instance', 'Instances'],
  ['image', 'Images'],
  ['shape', 'Shapes'],
]

/**
 * Builds the entries from the state at the moment the menu opens. The ids have the form "key" or
 * "key:value", which applySettingsMenuEntry takes apart again, so both functions must change
 * together. An empty list of types stands for all layers.
 */
function settingsMenuEntries(finder: Finder): MenuEntry[] {
  const { state } = finder
  if (!state) return []
  const check = (id: string, label: string, checked: boolean) => ({ id, label: say(label), checked })
  const { types } = state
  return [
    { ...check('mode:find', 'Find', !state.replace), radio: true },
    {
      ...check('mode:replace', 'Find and replace', state.replace),
      radio: true,
      disabled: !finder.canReplace,
    },
    '-',
    check('type:all', 'All layers', types.length === 0),
    ...FILTER_LABELS.map(([type, label]) => check(`type:${type}`, label, types.includes(type))),
    '-',
    check('matchCase', 'Match case', state.matchCase),
    check('wholeWords', 'Whole words', state.wholeWords),
  ]
}

/**
 * Applies a choice from the settings menu. If the choice affects which layers are found, the user starts again before
 * the first result.
 */
function applySettingsMenuEntry(finder: Finder, entryId: string): void {
  const { state } = finder
  if (!state) return
  const [key, value] = entryId.split(':')
  // Switching the mode doesn't change which layers are found, so the current result is kept.
  if (key === 'mode') return finder.set({ replace: value === 'replace' })
  if (key === 'matchCase' || key === 'wholeWords') return finder.set({ [key]: !state[key], at: -1 })
  const type = value as FindFilter | 'all'
  // Toggles one type: with ["text"], choosing "image" gives ["text", "image"], and choosing "text"
  // gives [], which searches all layers again.
  const types = state.types.includes(type as FindFilter)
    ? state.types.filter((each) => each !== type)
    : [...state.types, type as FindFilter]
  finder.set({ types: type === 'all' ? [] : types, at: -1 })
}

/**
 * Panel that finds layers by their name or text, and replaces text. While it is open, it replaces the lists of pages
 * and layers.
 */
export function FindPanel() {
  const t = useT()
  const ed = useEditor()
  const finder = finderOf(ed)
  // React compares snapshots by identity, so finder.get has to return the same object until the
  // results change.
  const { results, done } = useSyncExternalStore(finder.subscribe, finder.get)
  const find = useUi((ui) => ui.find)
  const panel = useRef<HTMLElement>(null)
  // If the user chooses "Find" again while the panel is open, focus the field and select its text.
  const asked = useSyncExternalStore(finder.subscribe, () => finder.openCount)
  useLayoutEffect(() => panel.current?.querySelector<HTMLInputElement>('[type=search]')?.select(), [asked])
  // Has to stay below the hooks, because React needs the same hooks in each render, whether the
  // panel is open or not.
  if (!find) return null
  const { query, at } = find
  // Only matches in a text can be replaced, not those in a layer's name, so the replace buttons
  // depend on this.
  const texts = results.some(({ inText }) => inText)

  // Runs in the capture phase, before the handlers of the fields and rows inside the panel. Enter
  // goes to the next result from the search field but replaces from the replacement field;
  // Shift+Enter goes back from either. Enter on a row isn't handled here.
  const onKeys = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, nativeEvent } = event
    const inList = target instanceof HTMLElement && target.role === 'option'
    // While an input method is composing, Enter and the arrow keys belong to it. Other targets,
    // such as buttons, keep their own keys.
    if (nativeEvent.isComposing || !(inList || target instanceof HTMLInputElement)) return
    const next = key === 'Enter' && !event.shiftKey
    if (next && !inList && (target as HTMLInputElement).type !== 'search')
      replace(() => finder.replaceAndShowNext())
    else if (key === 'ArrowDown' || (next && !inList)) finder.step(1)
    else if (key === 'ArrowUp' || (key === 'Enter' && !inList)) finder.step(-1)
    else if (key === 'Escape') finder.close()
    else return
    // Reached only for handled keys, since the last branch above returns. This keeps the caret
    // from moving and handlers further along from acting on the same key.
    event.preventDefault()
    event.stopPropagation()
  }
  // Runs a replacement and reports the outcome. "told" asks for a summary, which "Replace all"
  // needs because its changes may be out of view. Errors end up in a toast.
  const replace = (run: () => ReplaceResult, told = false) => {
    try {
      const { changed: count, driven } = run()
      if (driven > 0)
        showToast({
          message: tp(
            driven,
            '{n} text was left as it is: a variable writes it',
            '{n} texts were left as they are: variables write them',
          ),
          action: { label: t('Open variables'), onAction: () => ed.ui.set({ variablesOpen: true }) },
        })
      // If variables write all the matching texts, the message above is enough. For example, 0
      // changed and 2 driven shows only that one, 3 changed and 1 driven shows both, and 0 and 0
      // shows "Nothing was replaced".
      if (told && (count > 0 || driven === 0))
        showToast({
          message: count
            ? tp(count, 'Replaced in {n} layer', 'Replaced in {n} layers')
            : t('Nothing was replaced'),
        })
    } catch (error) {
      showToast({ kind: 'error', message: t((error as Error).message) })
    }
  }
  return (
    <section className="find" aria-label={t('Find')} ref={panel} onKeyDownCapture={onKeys}>
      <header className="find-fields">
        <SearchField
          value={query}
          onChange={(next) => finder.set({ query: next, at: -1 })}
          label={t('Find')}
          placeholder={t('Find names and texts')}
          // If the field is empty when the user returns to the canvas, close the panel.
          onBlur={({ relatedTarget }) => {
            // Focus that goes elsewhere, such as to the settings button, leaves the panel open.
            if (!finder.state?.query && relatedTarget === ed.canvas) finder.close()
          }}
        />
        <MenuButton
          className="find-settings"
          label={t('Find settings')}
          tooltip
          align="end"
          entries={() => settingsMenuEntries(finder)}
          onSelect={(id) => {
            applySettingsMenuEntry(finder, id)
            // Focus the field for the new text. Wait for the next frame, because the closing menu first returns the
            // focus to its button.
            if (id === 'mode:replace')
              requestAnimationFrame(() =>
                panel.current?.querySelector<HTMLInputElement>('input:not([type=search])')?.select(),
              )
          }}
        >
          <Icon name="24.sliders" />
        </MenuButton>
        <IconButton icon="24.close.small" label={t('Close')} onClick={() => finder.close()} />
        {find.replace && finder.canReplace && (
          <>
            <TextInput
              label={t('Replace with')}
              placeholder={t('Replace with')}
              value={find.replaceWith}
              onChange={(replaceWith) => finder.set({ replaceWith })}
            />
            <div className="find-replace">
              <Button disabled={!texts} onClick={() => replace(() => finder.replaceAndShowNext())}>
                {t('Replace')}
              </Button>
              <Button disabled={!texts || !done} onClick={() => replace(() => finder.replaceAll(), true)}>
                {t('Replace all')}
              </Button>
            </div>
          </>
        )}
      </header>
      <div className="find-status">
        <span role="status">
          {!query || (!done && results.length === 0)
            ? ''
            : at >= 0 && results.length > 0
              ? t('{at} of {n}', { at: at + 1, n: results.length })
              : tp(results.length, '{n} result', '{n} results')}
        </span>
        {results.length > 0 && (
          <>
            <IconButton
              icon="24.chevron.up"
              tone="secondary"
              label={t('Find previous')}
              onClick={() => finder.step(-1)}
            />
            <IconButton
              icon="24.chevron.down"
              tone="secondary"
              label={t('Find next')}
              onClick={() => finder.step(1)}
            />
          </>
        )}
        <Select
          label={t('Search in')}
          variant="ghost"
          width="hug"
          value={find.scope}
          options={[
            { value: 'page', label: t('This page') },
            { value: 'all', label: t('All pages') },
          ]}
          onChange={(scope) => finder.set({ scope, at: -1 })}
        />
      </div>
      {query && done && results.length === 0 ? (
        <EmptyState icon="24.search" title={t('No results for “{query}”', { query })} />
      ) : (
        <FindResultList finder={finder} results={results} headed={find.scope === 'all'} at={at} />
      )}
    </section>
  )
}
