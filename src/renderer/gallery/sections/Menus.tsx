/*
 * Renders sample menus and selects in many prop combinations, so one page shows their closed,
 * open, disabled and mixed forms. One set of entries feeds the static menu, two of the menu
 * buttons and the menu that a right click opens. Choices made in those menus, and font previews,
 * are appended to one log that an output element prints. The chosen font, the click position and a
 * flag that lengthens one menu are the remaining state, all held in the one component.
 */
import { type MouseEvent, useState } from 'react'
import { MIXED } from '../../../shared/design/interaction.ts'
import { formatShortcut } from '../../../shared/design/keys.ts'
import { ContextMenu, Icon, MenuButton, type MenuEntry, Select, useT } from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'
import { MenuToDialogSample } from './InteractiveSamples.tsx'

/**
 * Builds its entries anew on each call, because the labels go through t. Ids inside the nested
 * menus repeat: B2 occurs under several parents, while B1 comes only from nested(1) and so names a
 * single entry.
 */
function useSampleMenuEntries(): MenuEntry[] {
  const t = useT()
  // Calls itself until level 3. A, B and C get a submenu on levels 1 and 2 and D never does, so
  // nested(1) yields 4 + 12 + 36 = 52 entries and nested(2) yields 4 + 12 = 16. Spreading false
  // adds no items key.
  const nested = (level: number): MenuEntry[] =>
    ['A', 'B', 'C', 'D'].map((letter) => ({
      id: `${letter}${level}`,
      label: `${t('Layer')} ${letter}${level}`,
      ...(level < 3 && letter !== 'D' && { items: nested(level + 1) }),
    }))
  // Separators stand first, last and twice in a row on purpose for the sample: the menu receives
  // them unfiltered.
  return [
    '-',
    { id: 'copy', label: t('Copy'), shortcut: formatShortcut(['mod', 'c']) },
    { id: 'paste', label: t('Paste here'), shortcut: formatShortcut(['mod', 'shift', 'v']) },
    {
      id: 'replace',
      label: t('Paste to replace'),
      disabled: true,
      shortcut: formatShortcut(['mod', 'shift', 'r']),
    },
    '-',
    '-',
    { id: 'select', label: t('Select layer'), items: nested(1) },
    { id: 'plugins', label: t('Plugins'), items: nested(2) },
    '-',
    { header: t('View') },
    { id: 'rulers', label: t('Rulers'), checked: true, shortcut: formatShortcut(['shift', 'r']) },
    { id: 'grid', label: t('Pixel grid'), checked: false },
    { id: 'color', label: t('Color'), swatch: '#14ae5c', hint: '#14AE5C' },
    { id: 'new', label: t('Motion'), chip: t('New'), icon: '24.motion' },
    '-',
  ]
}

/**
 * Ids count from 0 and labels from 1, so the checked entry item-60 reads "Item 61". Every third
 * entry, starting with item-0, has a shortcut.
 */
const LONG: MenuEntry[] = Array.from({ length: 200 }, (_, at) => ({
  id: `item-${at}`,
  label: `Item ${at + 1}`,
  shortcut: at % 3 ? undefined : formatShortcut(['mod', 'alt', 'k']),
  checked: at === 60,
}))

export function MenuSamples() {
  const t = useT()
  const entries = useSampleMenuEntries()
  const [font, setFont] = useState('inter')
  // Follows the highlight in the changing menu: reaching B1 puts an extra entry in front, and
  // highlighting another id takes it away, so the list changes while the menu is in use.
  const [isLonger, setLonger] = useState(false)
  // Null means that no context menu is rendered. Otherwise it holds the viewport position of the
  // last right click.
  const [at, setAt] = useState<{ x: number; y: number } | null>(null)
  const [log, setLog] = useState<string[]>([])
  // Appends through the updater form, so several notes sent before the next render are all kept.
  const note = (text: string) => setLog((lines) => [...lines, text])
  const onContextMenu = (event: MouseEvent) => {
    // Without this the browser would open its own menu as well. The handler sits on the outer div,
    // so right clicks on the samples bubble up to it.
    event.preventDefault()
    setAt({ x: event.clientX, y: event.clientY })
  }
  // The separator needs "as const", otherwise its type would widen to string.
  const fonts = [
    { value: 'inter', label: 'Inter' },
    { value: 'roboto', label: 'Roboto' },
    { value: 'serif', label: 'Source Serif', hint: t('New') },
    '-' as const,
    { value: 'missing', label: 'Avenir', disabled: true },
    { value: 'mono', label: 'Spline Mono' },
  ]
  // Shared by all the selects below. Those with value={font} change together, while the ones given
  // MIXED or null keep showing that value after a choice.
  const select = { label: t('Font'), options: fonts, onChange: setFont, width: 140 }
  return (
    <div onContextMenu={onContextMenu} data-testid="menus">
      <SampleRow title="menu">
        <ContextMenu
          static
          at={{ x: 0, y: 0 }}
          entries={entries}
          onSelect={note}
          onClose={() => {}}
          highlighted="copy"
          label={t('Menu')}
        />
        <ContextMenu
          static
          context
          at={{ x: 0, y: 0 }}
          entries={[
            { id: 'me', label: 'Deniz Yılmaz', profile: { email: 'deniz@example.com' } },
            '-',
            { id: 'a', label: 'Studio', spaceAvatar: { name: 'Studio' }, checked: true, checkEnd: true },
            { id: 'b', label: t('Drafts'), icon: '24.file', inlineIcon: true },
            { id: 'c', label: t('Log out'), icon: '24.log-out', inlineIcon: true },
          ]}
          onSelect={note}
          onClose={() => {}}
          label={t('Account')}
        />
      </SampleRow>
      <SampleRow title="menu buttons">
        <MenuButton entries={entries} onSelect={note} label={t('Menu')} tooltip>
          <Icon name="24.more" />
        </MenuButton>
        <MenuButton entries={LONG} onSelect={note} label={t('Long menu')} flip>
          <span style={{ padding: '0 8px' }}>{t('Long menu')}</span>
        </MenuButton>
        <MenuButton
          entries={isLonger ? [{ id: 'added', label: 'Added' }, ...entries] : entries}
          onHighlight={(id) => setLonger(id === 'B1')}
          onSelect={note}
          label="Changing menu"
        >
          <span style={{ padding: '0 8px' }}>Changing menu</span>
        </MenuButton>
        <output data-testid="log">{log.join(' ')}</output>
      </SampleRow>
      <SampleRow title="select">
        <Select {...select} value={font} onPreview={(value) => note(`preview:${value}`)} />
        <Select {...select} value={MIXED} variant="outlined" />
        <Select {...select} value={null} placeholder={t('Font')} variant="ghost" below />
        <Select {...select} value={font} prefix="24.text" />
        <Select {...select} value={font} disabled />
        <Select {...select} value={font} width="hug" />
      </SampleRow>
      <SampleRow title="to a dialog">
        <MenuToDialogSample />
      </SampleRow>
      {at && (
        <ContextMenu
          context
          at={at}
          entries={entries}
          onSelect={note}
          onClose={() => setAt(null)}
          label={t('Menu')}
        />
      )}
    </div>
  )
}
