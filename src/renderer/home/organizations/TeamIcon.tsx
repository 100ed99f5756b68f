import { Avatar } from '../../design/index.ts'
import { useImage } from './image-cache.ts'
import './organizations.css'

interface TeamIconProps {
  name: string
  /** An image to use while the icon at `iconUrl` isn't loaded. */
  src?: string | null
  iconUrl?: string | null
  size?: 16 | 20 | 24 | 64
}

/** The icon of a team or organisation. Screen readers skip it, because the name is always next to it. */
export function TeamIcon({ name, src: fallbackSrc, iconUrl, size = 16 }: TeamIconProps) {
  const picture = useImage(iconUrl) ?? fallbackSrc
  return (
    <span className="org-icon" data-size={size} aria-hidden>
      <Avatar name={name} src={picture} size={size} />
    </span>
  )
}
