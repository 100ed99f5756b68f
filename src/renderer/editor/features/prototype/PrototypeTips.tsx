/*
 * Shows short tips in the panel and remembers on the device which ones were closed. The closed ids
 * are read from storage when the component mounts and then kept in state, and closing a tip writes
 * the whole list back.
 */
import { useState } from 'react'
import { Icon, IconButton, type IconName, useT } from '../../../design/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'

/**
 * The ids are what gets stored when a tip is closed, so a tip whose id changes appears again for
 * users who had closed it.
 */
const TIPS: readonly { id: string; title: string; text: string; icon: IconName }[] = [
  {
    id: 'link',
    title: 'Link screens',
    text: 'Drag from a round handle of a layer to the screen that it leads to.',
    icon: '24.arrow.right',
  },
  {
    id: 'play',
    title: 'Play the prototype',
    text: 'Press play at the top to try what you have linked.',
    icon: '24.play',
  },
]
const TIPS_KEY = 'mirelo.prototypeTips'

/**
 * Unreadable JSON, or a value that isn't an array, counts as no closed tips, so bad storage can't
 * break the panel.
 */
function readDismissedTipIds(): string[] {
  try {
    const stored: unknown = JSON.parse(readDeviceValue(TIPS_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.map(String) : []
  } catch {
    return []
  }
}

/** Tips about prototypes. Each is shown until the user closes it. */
export function PrototypeTips() {
  const t = useT()
  const [closed, setClosed] = useState(readDismissedTipIds)
  const close = (id: string) => {
    const next = [...closed, id]
    setClosed(next)
    writeDeviceValue(TIPS_KEY, JSON.stringify(next))
  }
  return TIPS.filter(({ id }) => !closed.includes(id)).map(({ id, title, text, icon }) => (
    <section key={id} className="prototype-tip" aria-label={t(title)}>
      <Icon name={icon} />
      <div>
        <h3>{t(title)}</h3>
        <p>{t(text)}</p>
      </div>
      <IconButton icon="24.close.small" label={t('Close')} onClick={() => close(id)} />
    </section>
  ))
}
