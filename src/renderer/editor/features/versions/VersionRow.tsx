/*
 * Renders one entry of the version history: its title, time, description and a button for more
 * options. The parent holds the selection and supplies the callbacks, and only the expanded state
 * of the description lives here. Buttons inside the row stop their events, because an event that
 * bubbled up would also count as a click or double click on the row.
 */
import { useState } from 'react'
import { versionTime } from '../../../../shared/i18n/times.ts'
import { IconButton, useT } from '../../../design/index.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { versionTitle } from './rows.ts'

/** Descriptions with more characters than this are shortened until the user expands them. */
const MAX_SHORT_DESCRIPTION = 120

interface VersionRowProps {
  version: VersionInfo
  selected: boolean
  onClick: () => void
  onDoubleClick: () => void
  /** Opens the version's menu at a position in the page, in px. */
  onMenu: (x: number, y: number) => void
}

export function VersionRow({ version, selected, onClick, onDoubleClick, onMenu }: VersionRowProps) {
  const t = useT()
  const [whole, setWhole] = useState(false)
  const { description, kind, createdAt } = version
  // A missing description counts as length 0. One of exactly 120 characters is shown whole, while
  // one of 121 is cut to 120 and gets an ellipsis and a button.
  const isLong = (description?.length ?? 0) > MAX_SHORT_DESCRIPTION
  return (
    <div
      role="option"
      aria-selected={selected}
      tabIndex={-1}
      className="version-row"
      data-autosave={kind === 'autosave' ? '' : undefined}
      onClick={onClick}
      onDoubleClick={onDoubleClick}
      onContextMenu={(event) => {
        event.preventDefault()
        onMenu(event.clientX, event.clientY)
      }}
    >
      <i />
      <div>
        <b>{versionTitle(version)}</b>
        <time>{versionTime(createdAt)}</time>
        {description && (
          <p>
            {isLong && !whole ? `${description.slice(0, MAX_SHORT_DESCRIPTION).trimEnd()}… ` : description}
            {isLong && (
              <button
                type="button"
                onClick={(event) => {
                  // Without this, expanding the text would also run the row's `onClick`.
                  event.stopPropagation()
                  setWhole(!whole)
                }}
              >
                {whole ? t('Show less') : t('Show more')}
              </button>
            )}
          </p>
        )}
      </div>
      <IconButton
        icon="24.more"
        label={t('More options')}
        onDoubleClick={(event) => event.stopPropagation()}
        onClick={(event) => {
          event.stopPropagation()
          // The menu opens at the button's left edge, 4 px below it: a bottom edge at 200 gives y
          // = 204.
          const { left, bottom } = event.currentTarget.getBoundingClientRect()
          onMenu(left, bottom + 4)
        }}
      />
    </div>
  )
}
