import type { CSSProperties } from 'react'
import { useT } from '../../boot/locale.ts'
import './files.css'

/** The colours that a folder can have, with their English names. */
export const FOLDER_COLOR_LABEL = {
  none: 'No color',
  gray: 'Gray',
  red: 'Red',
  orange: 'Orange',
  yellow: 'Yellow',
  green: 'Green',
  teal: 'Teal',
  blue: 'Blue',
  purple: 'Purple',
  pink: 'Pink',
} as const
export type FolderColorId = keyof typeof FOLDER_COLOR_LABEL
export const FOLDER_COLOR_IDS = Object.keys(FOLDER_COLOR_LABEL) as FolderColorId[]
export const FOLDER_COLOR_VARS = Object.fromEntries(
  FOLDER_COLOR_IDS.map((id) => [id, id === 'none' ? 'var(--ds-icon-quiet)' : `var(--ds-color-folder-${id})`]),
) as Record<FolderColorId, string>

/** Returns a folder colour as a CSS value. Unknown colours count as "none". */
const folderColorValue = (id?: string): string =>
  id && Object.hasOwn(FOLDER_COLOR_VARS, id) ? FOLDER_COLOR_VARS[id as FolderColorId] : FOLDER_COLOR_VARS.none

interface FolderGlyphProps {
  color?: string
  size?: number
  style?: CSSProperties
}

/** The folder icon in one of the folder colours. Screen readers ignore it. */
export const FolderGlyph = ({ color, size = 16, style }: FolderGlyphProps) => (
  <svg
    data-ds="FolderGlyph"
    aria-hidden
    width={size}
    height={size}
    viewBox="0 0 16 16"
    className="ds-icon"
    style={{ color: folderColorValue(color), ...style }}
  >
    <path
      fill="currentColor"
      d="M1.5 4A1.5 1.5 0 0 1 3 2.5h3.1c.4 0 .8.16 1.06.44L8.2 4H13a1.5 1.5 0 0 1 1.5 1.5V12a1.5 1.5 0 0 1-1.5 1.5H3A1.5 1.5 0 0 1 1.5 12z"
    />
    <path
      fill="#fff"
      fillOpacity={0.28}
      d="M1.5 7A1.5 1.5 0 0 1 3 5.5h10A1.5 1.5 0 0 1 14.5 7v5a1.5 1.5 0 0 1-1.5 1.5H3A1.5 1.5 0 0 1 1.5 12z"
    />
  </svg>
)

/** The folder icon with a name for screen readers, which is its colour. */
export function FolderIcon({ color = 'none', size }: { color?: FolderColorId; size?: number }) {
  const t = useT()
  return (
    <span
      data-ds="FolderIcon"
      role="img"
      aria-label={t(FOLDER_COLOR_LABEL[color])}
      className="ds-folder-icon"
    >
      <FolderGlyph color={color} size={size} />
    </span>
  )
}
