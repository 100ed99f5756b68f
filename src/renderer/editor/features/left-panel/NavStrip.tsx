import { IconButton, useT } from '../../../design/index.ts'
import { MainMenuButton } from '../main-menu/MainMenu.tsx'
import { useRailItems } from './RailTabs.tsx'

/** Shows the buttons of the rail in one row at the top of the panel, while the rail itself is minimised. */
export function NavStrip() {
  const t = useT()
  const { tabs, more } = useRailItems()
  return (
    <div className="nav-strip" role="toolbar" aria-label={t('Navigation')}>
      <MainMenuButton />
      {[...tabs, ...more].map(({ active, ...item }) => (
        <IconButton key={item.icon} {...item} size="large" aria-pressed={active} />
      ))}
    </div>
  )
}
