import { type ComponentType, useEffect, useState } from 'react'
import { t } from '../../shared/i18n/index.ts'
import { showError } from './messages.ts'

/**
 * A part of the page whose code comes when it is first shown, so that the first picture needn't wait for it. React's
 * own `lazy` shows such parts a third of a second late, and takes the page down where the code doesn't come.
 */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  /** The part can't be shown: whoever asked for it must be able to ask again. */
  giveUp: (props: Props) => void,
): ComponentType<Props> {
  let known: ComponentType<Props> | null = null
  return function Later(props: Props) {
    const [Part, setPart] = useState(() => known)
    // fetched once, whatever the props become
    useEffect(() => {
      if (Part) return
      let isAway = false
      load().then(
        (part) => {
          known = part
          if (!isAway) setPart(() => part)
        },
        (error) => {
          console.error('home: a part of the page didn’t come', error)
          if (isAway) return
          showError(t('Something went wrong. Try again.'))
          giveUp(props)
        },
      )
      return () => {
        isAway = true
      }
    }, [])
    return Part && <Part {...props} />
  }
}
