import { type ReactNode, useState } from 'react'
import { t, tp } from '../../../../shared/i18n/index.ts'
import { searchKey } from '../../../../shared/store/browse.ts'
import type { LibraryCounts } from '../../../../shared/store/index.ts'
import { Button, EmptyState, Icon, Switch, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { LibraryThumb } from '../../libraries/LibraryThumb.tsx'
import { toggleLibrary } from './run.ts'

/** Cards of a section until somebody asks for more. */
const TEAM_CARDS = 6

export function countsText({ components, styles, variables }: LibraryCounts): string {
  return [
    components > 0 && tp(components, '{n} component', '{n} components'),
    styles > 0 && tp(styles, '{n} style', '{n} styles'),
    variables > 0 && tp(variables, '{n} variable', '{n} variables'),
  ]
    .filter(Boolean)
    .join(' · ')
}

export interface LibraryEntry {
  fileKey: string
  name: string
  location: string
  counts: LibraryCounts | null
}

/** The libraries that the file may add, then those it has added but can't reach any more. */
export function useEntries(): { entries: LibraryEntry[]; enabled: readonly string[] } {
  const { available, enabled, names } = useLibraries()
  const known = available.map(({ fileKey, name, location, record }) => ({
    fileKey,
    name,
    location,
    counts: record.counts,
  }))
  const lost = enabled
    .filter((library) => !known.some(({ fileKey }) => fileKey === library))
    .map((fileKey) => ({
      fileKey,
      name: names.get(fileKey) ?? t('Missing library'),
      location: '',
      counts: null,
    }))
  return { entries: [...known, ...lost], enabled }
}

interface LibraryRowProps {
  entry: LibraryEntry
  onOpen: (library: string) => void
  children?: ReactNode
}

export function LibraryRow({ entry, onOpen, children }: LibraryRowProps) {
  const t = useT()
  const { fileKey, name, location, counts } = entry
  const details = counts
    ? [location, countsText(counts)].filter(Boolean).join(' · ')
    : t('Missing library · assets used here keep working')
  return (
    <li className="library-row" data-library={fileKey}>
      <span className="library-thumb">
        <LibraryThumb library={counts && fileKey} />
      </span>
      <button
        type="button"
        className="library-row-name"
        aria-label={t('Preview {name}', { name })}
        disabled={!counts}
        onClick={() => onOpen(fileKey)}
      >
        <strong>{name}</strong>
        <small>{details}</small>
      </button>
      {children}
    </li>
  )
}

/** The row's switch adds the library to the file or removes it. */
export function LibraryToggle({ entry: { fileKey, name } }: { entry: LibraryEntry }) {
  const t = useT()
  const ed = useEditor()
  const { enabled } = useLibraries()
  const [busy, setBusy] = useState(false)
  const toggle = async (on: boolean) => {
    setBusy(true)
    await toggleLibrary(ed, fileKey, on, name)
    setBusy(false)
  }
  return (
    <Switch
      label={t('Use {name} in this file', { name })}
      checked={enabled.includes(fileKey)}
      disabled={busy}
      onChange={(on) => void toggle(on)}
    />
  )
}

export function SearchResults({ query, onOpen }: { query: string; onOpen: (library: string) => void }) {
  const t = useT()
  const { entries } = useEntries()
  const hits = entries.filter(({ name }) => searchKey(name).includes(searchKey(query)))
  return (
    <section>
      <h3>
        {hits.length > 0 ? t('Results for “{query}”', { query }) : t('No results for “{query}”', { query })}
      </h3>
      <ul>
        {hits.map((entry) => (
          <LibraryRow key={entry.fileKey} entry={entry} onOpen={onOpen}>
            <LibraryToggle entry={entry} />
          </LibraryRow>
        ))}
      </ul>
    </section>
  )
}

/** Everything that can be added. */
export function TeamLibraries({ onOpen }: { onOpen: (library: string) => void }) {
  const t = useT()
  const { entries, enabled } = useEntries()
  const [all, setAll] = useState(false)
  const cards = entries.filter(({ counts }) => counts)
  if (cards.length === 0)
    return (
      <EmptyState
        icon="24.library"
        title={t('No libraries yet')}
        body={t('Libraries your teams publish show up here.')}
      />
    )
  return (
    <section>
      <h3>{t('Libraries in this workspace')}</h3>
      <ul className="library-grid">
        {cards.slice(0, all ? undefined : TEAM_CARDS).map(({ fileKey, name, counts }) => (
          <li key={fileKey}>
            <button
              type="button"
              className="library-tile"
              data-library={fileKey}
              onClick={() => onOpen(fileKey)}
            >
              <span className="library-thumb">
                <LibraryThumb library={fileKey} />
              </span>
              <strong>{name}</strong>
              <small>{countsText(counts!)}</small>
              {enabled.includes(fileKey) && (
                <small className="library-added">
                  <Icon name="16.check" />
                  {t('Added to this file')}
                </small>
              )}
            </button>
          </li>
        ))}
      </ul>
      {cards.length > TEAM_CARDS && (
        <Button variant="ghost" disabled={all} onClick={() => setAll(true)}>
          {t('See more')}
        </Button>
      )}
    </section>
  )
}
