import { Avatar } from '../../design/index.ts'
import { useIconSrc } from './icons.ts'
import './organizations.css'

interface TeamIconProps {
  name: string
  /** A picture that is at hand already. */
  src?: string | null
  iconUrl?: string | null
  size?: 16 | 20 | 24 | 64
}

/** A team's or organisation's icon; its name stands beside it. */
export function TeamIcon({ name, src, iconUrl, size = 16 }: TeamIconProps) {
  const picture = useIconSrc(iconUrl) ?? src
  return (
    <span className="org-icon" data-size={size} aria-hidden>
      <Avatar name={name} src={picture} size={size} />
    </span>
  )
}
