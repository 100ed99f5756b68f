/** The bar above a list of files: the title, the sort and layout controls, and buttons to create or import files. */
import { type ReactNode, useLayoutEffect, useRef } from 'react'
import {
  Button,
  Icon,
  type IconName,
  MenuButton,
  type MenuEntry,
  SegmentedControl,
  useT,
} from '../design/index.ts'
import { useFileBrowser } from './browser.ts'

/** If the bar is narrower than this, its buttons show icons instead of text. In px. */
const NARROW_BAR_PX = 740
/** Like `NARROW_BAR_PX`, for a bar whose title is a path of folders and needs more space. In px. */
const NARROW_PATH_BAR_PX = 860
/** If the bar is narrower than this, the blue "New design file" button also shows only its icon. In px. */
const VERY_NARROW_BAR_PX = 480

export function ListBar({ title, children }: { title: ReactNode; children?: ReactNode }) {
  const bar = useRef<HTMLDivElement>(null)
  const narrow = typeof title === 'string' ? NARROW_BAR_PX : NARROW_PATH_BAR_PX
  // a container query would be simpler, but it ignores the interface's scale when the page has just opened
  useLayoutEffect(() => {
    const element = bar.current
    if (!element) return
    const measure = () => {
      element.toggleAttribute('data-narrow', element.clientWidth < narrow)
      element.toggleAttribute('data-tight', element.clientWidth < VERY_NARROW_BAR_PX)
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [narrow])
  return (
    <div ref={bar} className="home-placebar">
      {typeof title === 'string' ? <h1 className="home-title">{title}</h1> : title}
      {children}
    </div>
  )
}

interface SortAndLayoutProps {
  /** Text of the menu button: the current filter and sort order. */
  shown: string
  entries: readonly MenuEntry[]
  onSelect: (id: string) => void
  layout: 'grid' | 'list'
}

export function SortAndLayoutControls({
  shown: currentSortLabel,
  entries,
  onSelect,
  layout,
}: SortAndLayoutProps) {
  const t = useT()
  const browser = useFileBrowser()
  return (
    <>
      <MenuButton
        label={`${currentSortLabel}, ${t('Sort and filter')}`}
        tooltip={t('Sort and filter')}
        entries={entries}
        onSelect={onSelect}
        align="end"
        className="home-sort"
      >
        <Icon name="24.sort" className="home-if-narrow" />
        <span className="home-if-wide">{currentSortLabel}</span>
        <Icon name="16.chevron.down" className="home-if-wide" />
      </MenuButton>
      <SegmentedControl
        label={t('Layout')}
        value={layout}
        onChange={(next) => void browser.setLayout(next)}
        options={[
          { value: 'grid', icon: '24.view.grid', tooltip: t('Grid') },
          { value: 'list', icon: '24.view.list', tooltip: t('List') },
        ]}
      />
    </>
  )
}

interface BarButtonProps {
  icon: IconName
  label: string
  tooltip?: string
  onClick: () => void
}

/** A button that shows only its icon when the bar is narrow, which leaves more space for the title. */
export const CollapsingBarButton = ({ icon, label, tooltip = label, onClick }: BarButtonProps) => (
  <Button size="large" aria-label={label} tooltip={tooltip} onClick={onClick}>
    <Icon name={icon} className="home-if-narrow" />
    <span className="home-if-wide">{label}</span>
  </Button>
)

/** Buttons to import files and to create design and Social files, for locations that can contain new files. */
export function NewFileButtons({
  onImport,
  onNew,
  onNewSocial,
}: {
  onImport: () => void
  onNew: () => void
  onNewSocial: () => void
}) {
  const t = useT()
  return (
    <>
      <CollapsingBarButton
        icon="24.upload"
        label={t('Import')}
        tooltip={t('Import .fig files')}
        onClick={onImport}
      />
      <CollapsingBarButton icon="24.social" label={t('New Social file')} onClick={onNewSocial} />
      <Button
        size="large"
        variant="primary"
        icon="24.plus.small"
        aria-label={t('New design file')}
        onClick={onNew}
      >
        <span className="home-unless-tight">{t('New design file')}</span>
      </Button>
    </>
  )
}
