import { type MouseEvent, useEffect, useRef } from 'react'
import { useAccount } from '../../account/use-account.ts'
import { Icon, type MenuEntry, useT } from '../../design/index.ts'
import { type HomeMenu, useFileBrowser, useFileBrowserState } from '../browser.ts'
import { showMessage } from '../messages.ts'
import { saveChange } from './context.ts'
import { CreateOrgDialog } from './dialogs/name-dialogs.tsx'
import { spaceMenu, useOrganizations } from './spaces.ts'
import { TeamIcon } from './TeamIcon.tsx'

interface SpaceButtonProps {
  /** The name under which the menu lists the user's own files. */
  teamName: string
  /** Commands for the current organisation or the user's own files, shown below the list. */
  more: { entries: MenuEntry[]; onSelect: (id: string) => void }
}

/** A button with the name of the current organisation, or of the user's own files. Its menu switches between them. */
export function SpaceMenuButton({ teamName: localSpaceName, more: extraMenu }: SpaceButtonProps) {
  const t = useT()
  const browser = useFileBrowser()
  const current = useFileBrowserState(({ state }) => state.space)
  const dialog = useFileBrowserState(({ state }) => state.dialog)
  const orgs = useOrganizations()
  const signedIn = Boolean(useAccount().state?.user)
  const org = orgs?.find(({ id }) => id === current)
  const name = current === 'local' ? localSpaceName : (org?.name ?? '')

  const createListEntries = (): MenuEntry[] => [
    ...spaceMenu({ local: localSpaceName, orgs: orgs ?? [], current, signedIn }),
    '-',
    ...extraMenu.entries,
  ]
  const openedList = useRef<HomeMenu | null>(null)
  // The menu can be opened before the organisations have been loaded, or before the user has joined one. Add them to the
  // open menu when they arrive.
  useEffect(() => {
    const { menu } = browser.state
    if (!orgs || !menu || menu !== openedList.current) return
    openedList.current = { ...menu, entries: createListEntries() }
    browser.set({ menu: openedList.current })
  }, [orgs])

  const open = (event: MouseEvent) => {
    event.preventDefault()
    const box = event.currentTarget.getBoundingClientRect()
    const isContext = event.type === 'contextmenu'
    const menu: HomeMenu = {
      at: isContext ? { x: event.clientX, y: event.clientY } : { x: box.left, y: box.bottom + 4 },
      entries: isContext ? extraMenu.entries : createListEntries(),
      onSelect: (id) => {
        if (id === 'create-org') browser.set({ dialog: { kind: 'create-org' } })
        else if (id.startsWith('space:')) void browser.switchSpace(id.slice('space:'.length))
        else extraMenu.onSelect(id)
      },
    }
    openedList.current = isContext ? null : menu
    browser.set({ menu })
  }
  return (
    <>
      <button type="button" className="home-space" aria-label={name} onClick={open} onContextMenu={open}>
        <TeamIcon name={name || '?'} iconUrl={org?.iconUrl} size={20} />
        <span>{name}</span>
        <Icon name="16.chevron.down" />
      </button>
      {dialog?.kind === 'create-org' && (
        <CreateOrgDialog
          onClose={() => browser.set({ dialog: null })}
          onCreate={async (input) => {
            const made = await saveChange(() => browser.backend.org.orgs.create(input))
            if (!made) return false
            showMessage({ message: t('Created {name}', { name: made.value.name }) })
            void browser.switchSpace(made.value.id, { kind: 'teams' })
            return true
          }}
        />
      )}
    </>
  )
}
