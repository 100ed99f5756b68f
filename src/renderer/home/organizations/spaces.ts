/** Lists the user's organisations, and builds the menu that switches between them and the user's own files. */
import { useEffect } from 'react'
import { t } from '../../../shared/i18n/index.ts'
import type { OrgSummary } from '../../../shared/store/index.ts'
import type { MenuEntry } from '../../design/index.ts'
import { useFileBrowser } from '../browser.ts'
import { loadedImage, loadImage, setImageLoader } from './image-cache.ts'
import { useOrgData } from './use-org-data.ts'

/** Returns all organisations of the user who is logged in, or undefined until they have been loaded. */
export function useOrganizations(): readonly OrgSummary[] | undefined {
  const browser = useFileBrowser()
  const { orgs } = browser.backend.org
  useEffect(() => setImageLoader((path) => orgs.iconData(path)), [orgs])
  const { data } = useOrgData(
    browser.backend,
    'orgs',
    async () => {
      const list = await orgs.list()
      // the menu only shows icons that have been loaded before it opens, so wait a moment for them
      await Promise.race([
        Promise.all(list.map(({ iconUrl }) => loadImage(iconUrl))),
        new Promise((done) => setTimeout(done, MAX_ICON_WAIT_MS)),
      ])
      return list
    },
    (event) => event.type !== 'orgs.changed',
  )
  return data
}
const MAX_ICON_WAIT_MS = 300

interface SpaceList {
  local: string
  orgs: readonly Pick<OrgSummary, 'id' | 'name' | 'iconUrl'>[]
  /** "local" for the user's own files, or the id of an organisation. */
  current: string
  signedIn: boolean
}

export const spaceMenu = ({
  local: localSpaceName,
  orgs,
  current: currentSpaceId,
  signedIn,
}: SpaceList): MenuEntry[] => [
  {
    id: 'space:local',
    label: localSpaceName,
    checked: currentSpaceId === 'local',
    radio: true,
    spaceAvatar: { name: localSpaceName },
  },
  ...orgs.map(({ id, name, iconUrl }) => ({
    id: `space:${id}`,
    label: name,
    checked: currentSpaceId === id,
    radio: true,
    spaceAvatar: { name, src: loadedImage(iconUrl) ?? undefined },
  })),
  '-',
  { id: 'create-org', label: t('Create organization…'), disabled: !signedIn },
]
