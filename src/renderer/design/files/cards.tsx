/*
 * Draws files and folders as items of a collection: cards with a picture and a footer, and a
 * compact row for a file. The items carry the attributes by which `CollectionView` finds them and
 * spread the handlers from `collectionItemHandlers`. Events bubble up from the controls inside a
 * card, so the star and branch buttons stop their clicks, and the key handler ignores keys from
 * inner elements. Selection, stars and renaming are not stored here: props say what is shown, and
 * callbacks report what the user asked for.
 */
import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react'
import { STRINGS } from '../../../shared/design/control-texts.ts'
import { t, tp, tx } from '../../../shared/i18n/index.ts'
import { timeAgo } from '../../../shared/i18n/times.ts'
import { useT } from '../../boot/locale.ts'
import { IconButton } from '../basic/Button.tsx'
import { cx } from '../cx.ts'
import { InlineEdit } from '../fields/InlineEdit.tsx'
import { RenameField } from '../fields/RenameField.tsx'
import { Icon } from '../icons/Icon.tsx'
import './files.css'
import { FolderGlyph } from './folder-colors.tsx'

/** Returns a text such as "Edited 3 hours ago". */
export const formatEdited = (at: number, now?: number): string =>
  t('Edited {time}', { time: timeAgo(at, now) })

/**
 * An item can be selected with a click or with Space, so `onSelect` gets either event. Modifier
 * keys such as Shift can be read from both.
 */
type SelectEvent = MouseEvent<HTMLElement> | KeyboardEvent<HTMLElement>

/**
 * `title` is the item's visible name. The components take it out of the props, so it does not
 * become the tooltip attribute of the `div`.
 */
interface ItemProps extends Omit<ComponentProps<'div'>, 'onSelect' | 'title' | 'children' | 'color'> {
  id: string
  title: string
  subtitle?: ReactNode
  selected?: boolean
  onOpen?: () => void
  onSelect?: (event: SelectEvent) => void
  forceHover?: boolean
}

/** Event handlers for items of a collection. A click or Space selects an item; a double click or Enter opens it. */
export function collectionItemHandlers(
  { onSelect, onOpen }: Pick<ItemProps, 'onSelect' | 'onOpen'>,
  isRenaming = false,
): Pick<ComponentProps<'div'>, 'onClick' | 'onDoubleClick' | 'onKeyDown'> {
  // The browser sends two clicks before a double click, so `onSelect` runs twice before `onOpen`.
  return {
    onClick: onSelect,
    onDoubleClick: onOpen,
    onKeyDown(event) {
      // Keys pressed in a control inside the item bubble up to here. Without this check, Space on
      // a focused button in a card would also select the card, and Enter in the rename field could
      // open it.
      if (isRenaming || event.target !== event.currentTarget) return
      if (event.key === 'Enter') onOpen?.()
      else if (event.key === ' ') onSelect?.(event)
      else return
      // Keeps Space from scrolling the page. It also tells a surrounding `CollectionView` that the
      // key is handled, because that skips events whose default is prevented.
      event.preventDefault()
    },
  }
}

/**
 * The wrapper stops double clicks, because two quick clicks on the star would otherwise open the
 * card.
 */
function StarButton({ starred, onStar }: { starred: boolean; onStar: (starred: boolean) => void }) {
  // Hides the imported `t` inside this component. The imported one serves `formatEdited`, which is
  // not a component and so cannot call a hook.
  const t = useT()
  return (
    <span
      data-on={starred ? '' : undefined}
      className="ds-card-star"
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <IconButton
        icon={starred ? '24.star' : '24.star.outline'}
        label={starred ? t('Unstar') : tx('file', 'Star')}
        tooltip={false}
        // skip this button with the Tab key, because a folder can contain hundreds of files. Each file's menu has the
        // same command
        tabIndex={-1}
        onClick={(event) => {
          // Without this, the click would also reach the card and select it.
          event.stopPropagation()
          // Passes the state that the user wants, not the current one. The icon changes only when
          // the parent passes the new `starred`.
          onStar(!starred)
        }}
      />
    </span>
  )
}

export interface FileCardProps extends ItemProps {
  /** URL of the preview image. */
  thumbnail?: string | null
  /**
   * Has an effect only together with `onStar`, because there is no star button without it.
   */
  starred?: boolean
  onStar?: (starred: boolean) => void
  /**
   * Shows a text field in place of the title and turns off the card's own Enter and Space.
   */
  renaming?: boolean
  /** Called when the user has finished renaming. `name` is null if the old name stays. */
  onRename?: (name: string | null) => void
  /**
   * With a count above 0, the button for the branch menu takes the place of the subtitle. With a
   * count of 0, the subtitle is shown as if `branches` were missing.
   */
  branches?: { count: number; onMenu: (event: MouseEvent<HTMLElement>) => void }
  /** Whether the file is a branch of another file. */
  branch?: boolean
  /** Shown on top of the preview image. */
  badge?: ReactNode
  place?: string
  /**
   * Text of a tag on the picture. Unlike `fileKind`, it does not affect the icon.
   */
  kind?: string
  /** The kind of file. It determines the icon that is shown if there is no preview image. */
  fileKind?: string
}

export function FileCard({
  id,
  title,
  subtitle,
  thumbnail,
  starred = false,
  selected = false,
  renaming = false,
  onOpen,
  onSelect,
  onRename,
  onStar,
  forceHover = false,
  branches,
  branch = false,
  badge,
  place,
  kind,
  fileKind,
  className,
  ...rest
}: FileCardProps) {
  // This is 0 without `branches`, so the branch tag then depends on `branch` alone.
  const count = branches?.count ?? 0
  return (
    <div
      role="option"
      data-ds="FileCard"
      data-id={id}
      data-collection-item=""
      data-hover={forceHover ? '' : undefined}
      aria-selected={selected}
      aria-label={title}
      tabIndex={0}
      className={cx('ds-card', className)}
      {...collectionItemHandlers({ onSelect, onOpen }, renaming)}
      {...rest}
    >
      <div className="ds-card-picture">
        {thumbnail ? (
          <img src={thumbnail} alt="" draggable={false} />
        ) : (
          <FileKindIcon size={32} kind={fileKind} />
        )}
        <span className="ds-card-tags">
          {(count > 0 || branch) && (
            <span data-branch-icon="" className="ds-card-tag">
              <Icon name="24.branch" size={16} />
            </span>
          )}
          {place && (
            <span data-card-place="" className="ds-card-tag">
              {place}
            </span>
          )}
          {kind && (
            <span data-card-kind="" className="ds-card-tag">
              {kind}
            </span>
          )}
        </span>
        {badge && (
          <span data-card-badge="" className="ds-card-badge">
            {badge}
          </span>
        )}
        {onStar && <StarButton starred={starred} onStar={onStar} />}
      </div>
      <div className="ds-card-footer">
        {renaming ? (
          <CardRename value={title} onDone={(name) => onRename?.(name)} />
        ) : (
          <strong className="ds-card-title">{title}</strong>
        )}
        {branches && count > 0 ? (
          <button
            type="button"
            data-branches-button=""
            aria-haspopup="menu"
            className="ds-card-branches"
            onDoubleClick={(event) => event.stopPropagation()}
            onClick={(event) => {
              // The button lies inside the card, whose click handler would otherwise select the
              // file while the menu opens.
              event.stopPropagation()
              branches.onMenu(event)
            }}
          >
            {tp(count, '1 branch', '{n} branches')}
            <Icon name="16.chevron.down" />
          </button>
        ) : (
          subtitle && <span className="ds-card-subtitle">{subtitle}</span>
        )}
      </div>
    </div>
  )
}

/**
 * Gives the rename field the card's class. `onDone` gets null if the old name stays.
 */
const CardRename = ({ value, onDone }: { value: string; onDone: (name: string | null) => void }) => (
  <RenameField value={value} onDone={(name) => onDone(name)} className="ds-card-rename" />
)

/**
 * Shows the default icon for each file, because the row does not pass a kind to `FileKindIcon`. At
 * the default size of 16, the icon is 12 pixels wide in a box of 16.
 */
export function FileRow({
  id,
  title,
  subtitle,
  selected = false,
  onOpen,
  onSelect,
  forceHover,
  ...rest
}: ItemProps) {
  return (
    <div
      role="option"
      data-ds="FileRow"
      data-id={id}
      data-collection-item=""
      data-hover={forceHover ? '' : undefined}
      aria-selected={selected}
      tabIndex={0}
      className="ds-file-row"
      {...collectionItemHandlers({ onSelect, onOpen })}
      {...rest}
    >
      <FileKindIcon />
      <span className="ds-card-title">{title}</span>
      <span className="ds-card-subtitle">{subtitle}</span>
    </div>
  )
}

/** The icon for a kind of file. Social files have the kind "buzz". */
export const FileKindIcon = ({ size = 16, kind }: { size?: number; kind?: string | null }) => (
  <span
    data-ds="FileKindIcon"
    data-kind={kind === 'buzz' ? 'social' : undefined}
    aria-hidden
    className="ds-file-kind"
    style={{ width: size, height: size }}
  >
    <Icon name={kind === 'buzz' ? '24.social' : '16.design'} size={Math.round(size * 0.75)} />
  </span>
)

export interface FolderCardProps extends ItemProps {
  /** URLs of preview images of the folder's files. Only the first four are shown. */
  thumbnails?: readonly string[]
  /**
   * Goes to the folder's own glyphs, so it has no effect where `glyph` or preview images replace
   * them.
   */
  color?: string
  /** Icons that are shown instead of the folder's. */
  glyph?: { large: ReactNode; small: ReactNode }
  starred?: boolean
  onStar?: (starred: boolean) => void
  renaming?: boolean
  /**
   * Gets the new name, or null if the user cancelled.
   */
  onRename?: (name: string | null) => void
  /** Whether the user is dragging something over the folder. */
  dropTarget?: boolean
}

/**
 * Unlike a file card, which swaps the title for a field, this renders `InlineEdit` the whole time
 * and `renaming` only switches its `editing` prop. Preview images replace the large glyph; the
 * small one beside the name stays.
 */
export function FolderCard({
  id,
  title,
  subtitle,
  thumbnails = [],
  color,
  glyph,
  starred = false,
  selected = false,
  renaming = false,
  dropTarget = false,
  onOpen,
  onSelect,
  onRename,
  onStar,
  forceHover = false,
  className,
  ...rest
}: FolderCardProps) {
  const t = useT()
  // Of six URLs, the first four fill the mosaic. With two, `data-count` is 2 and the last two of
  // the four slots stay empty. With none, the large glyph is shown.
  const shown = thumbnails.slice(0, 4)
  return (
    <div
      role="option"
      data-ds="FolderCard"
      data-id={id}
      data-collection-item=""
      data-hover={forceHover ? '' : undefined}
      data-drop-target={dropTarget ? '' : undefined}
      aria-selected={selected}
      aria-label={title}
      tabIndex={0}
      className={cx('ds-card', className)}
      {...collectionItemHandlers({ onSelect, onOpen }, renaming)}
      {...rest}
    >
      <div className="ds-card-picture">
        {shown.length > 0 ? (
          <span className="ds-card-mosaic" data-count={shown.length}>
            {[0, 1, 2, 3].map((slot) => (
              <span key={slot}>{shown[slot] && <img src={shown[slot]} alt="" draggable={false} />}</span>
            ))}
          </span>
        ) : (
          (glyph?.large ?? <FolderGlyph color={color} size={48} />)
        )}
        {onStar && <StarButton starred={starred} onStar={onStar} />}
      </div>
      <div className="ds-card-footer">
        <span className="ds-card-line">
          {glyph?.small ?? <FolderGlyph color={color} />}
          <InlineEdit
            className="ds-card-title"
            label={t(STRINGS.rename)}
            value={title}
            editing={renaming}
            onCommit={(name) => onRename?.(name)}
            onCancel={() => onRename?.(null)}
          />
        </span>
        {subtitle && <span className="ds-card-subtitle">{subtitle}</span>}
      </div>
    </div>
  )
}
