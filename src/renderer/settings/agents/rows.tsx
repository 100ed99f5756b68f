/*
 * Provides the building blocks that the agent settings pages share: groups of rows that open a
 * page, labelled fields, headers, paths and removable entries. The components keep no state of
 * their own and report clicks through callbacks. Most texts arrive translated, but
 * `DescriptionWithLink` translates its `text` itself. `SettingsPageContent` is the form in which a
 * page's title and body are handed over.
 */
import { type ReactNode, useId } from 'react'
import type { IconName } from '../../design/icons/icons.ts'
import {
  AgentLogo,
  Badge,
  Button,
  cx,
  hasAgentLogo,
  Icon,
  IconButton,
  ignoreDoubleClick,
  useT,
} from '../../design/index.ts'
import { openInBrowser } from '../../files/desktop.ts'
import './agents.css'

/** Shared components of the agent settings pages. */

interface GroupProps {
  title: string
  /**
   * Ends up only in the `data-agents-group` attribute and isn't shown.
   */
  name?: string
  children: ReactNode
}

export function SettingsLinkGroup({ title, name, children }: GroupProps) {
  // Links the section to its heading for screen readers. `useId` keeps the ids apart when several
  // groups are on one page.
  const id = useId()
  return (
    <section className="agents-group" aria-labelledby={id} data-agents-group={name}>
      <h3 id={id}>{title}</h3>
      <div className="agents-rows">{children}</div>
    </section>
  )
}

/**
 * React would write `false` into a data attribute as the text "false". With `undefined` the
 * attribute is left out, so a selector for `[data-on]` matches only a dot that is on.
 */
export const StatusDot = ({ on }: { on?: boolean }) => <i className="agents-dot" data-on={on || undefined} />

interface SettingsLinkProps {
  icon: IconName
  /** Id of an agent. If the agent has a logo, it is shown instead of the icon. */
  agent?: string
  label: string
  badge?: string
  status?: string
  /**
   * Puts a dot before the status, so it has no effect without `status`.
   */
  on?: boolean
  /**
   * Changes only the look: a dimmed row can still be clicked and opens its page.
   */
  dimmed?: boolean
  /** The settings page that the row opens, such as "provider:ollama". */
  item: string
  onOpen: (item: string) => void
}

export function SettingsLink({
  icon,
  agent,
  label,
  badge,
  status,
  on,
  dimmed,
  item: pageId,
  onOpen,
}: SettingsLinkProps) {
  return (
    <button
      type="button"
      className={cx('agents-row', dimmed && 'agents-dimmed')}
      data-agents-row={pageId}
      onClick={() => onOpen(pageId)}
    >
      {agent && hasAgentLogo(agent) ? <AgentLogo id={agent} size={16} /> : <Icon name={icon} size={20} />}
      <span className="agents-label">{label}</span>
      {badge && <Badge>{badge}</Badge>}
      {status && (
        <span className="agents-status">
          {on && <StatusDot on />}
          {status}
        </span>
      )}
      <Icon name="16.chevron.right" />
    </button>
  )
}

export const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="agents-field">
    <span>{label}</span>
    <div>{children}</div>
  </div>
)

/** Replaces the user's home folder at the start of a path with "~". */
export const shortenHomePath = (path: string): string =>
  path.replace(/^(?:\/Users|\/home|[A-Za-z]:\\Users)[/\\][^/\\]+(?=[/\\]|$)/, '~')

/** Shows a file path. If it is too long, the folders are cut off, and the last part stays visible. */
export function PathText({ path }: { path: string }) {
  const shown = shortenHomePath(path)
  // Leaves out the last character, so that a slash at the end isn't taken for the split. For
  // "~/a/b/", `at` is 3, which gives "~/a" and "/b/". If `at` is 0 or -1, as for "/a" or "a",
  // there is no folder part to cut off and the path stays in one piece.
  const at = shown.slice(0, -1).lastIndexOf('/')
  return (
    <span className="agents-path" title={path}>
      {at > 0 && <span>{shown.slice(0, at)}</span>}
      <span>{at > 0 ? shown.slice(at) : shown}</span>
    </span>
  )
}

interface SubsectionProps {
  title: string
  note?: string
  children?: ReactNode
}

export function Subsection({ title, note, children }: SubsectionProps) {
  const id = useId()
  return (
    <section className="agents-part" aria-labelledby={id}>
      <h4 id={id}>{title}</h4>
      {children}
      {note && <p>{note}</p>}
    </section>
  )
}

interface PageHeaderProps {
  title: string
  /**
   * Without this callback the header has no back button.
   */
  back?: () => void
  action?: ReactNode
}

export function PageHeader({ title, back, action }: PageHeaderProps) {
  const t = useT()
  return (
    <header className="agents-bar">
      {back && <IconButton icon="24.arrow.left" label={t('Back')} tooltip={false} onClick={back} />}
      <h2>{title}</h2>
      {action}
    </header>
  )
}

export function DescriptionWithLink({
  text,
  page: linkUrl,
  label: linkLabel,
}: {
  /**
   * English text, translated here, so callers must not pass it through `t` first.
   */
  text?: string
  page?: string
  label?: string
}) {
  const t = useT()
  // Stands after `useT`, because a hook has to run on each render, even if nothing is shown.
  if (!text && !linkUrl) return null
  return (
    <p className="agents-about">
      {text && `${t(text)} `}
      {linkUrl && (
        <Button variant="link" onClick={() => openInBrowser(linkUrl)}>
          {t('Learn more about {name}', { name: linkLabel ?? '' })}
        </Button>
      )}
    </p>
  )
}

interface RemovableEntryProps {
  text: string
  onRemove: () => void
}

/**
 * The entry's text is part of the button's `aria-label`, so that a screen reader can tell the
 * "Remove" buttons of several entries apart. Double clicks are ignored because the next entry may
 * move under the pointer once this one is gone.
 */
export function RemovableEntry({ text, onRemove }: RemovableEntryProps) {
  const t = useT()
  return (
    <li className="agents-line">
      <span title={text}>{text}</span>
      <IconButton
        icon="24.close.small"
        label={t('Remove')}
        aria-label={`${t('Remove')}: ${text}`}
        onClick={ignoreDoubleClick(onRemove)}
      />
    </li>
  )
}

export interface SettingsPageContent {
  title: string
  /**
   * May be null or undefined, as for an unknown page or an app that is no longer listed.
   */
  body: ReactNode
}
