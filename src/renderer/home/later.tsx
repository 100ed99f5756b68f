import { Component, type ComponentType, type ReactNode, Suspense, useEffect, useState } from 'react'
import { t } from '../../shared/i18n/index.ts'
import { Failed } from './Empty.tsx'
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

interface ArrivingProps {
  fallback: ReactNode
  children: ReactNode
}

/** A whole place whose code comes when it is first shown. After an update its address may be another one. */
export class Arriving extends Component<ArrivingProps, { hasFailed: boolean }> {
  override state = { hasFailed: false }

  static getDerivedStateFromError() {
    return { hasFailed: true }
  }

  override componentDidCatch(error: unknown) {
    console.error('home: a place can’t be shown', error)
  }

  override render() {
    const { fallback, children } = this.props
    if (!this.state.hasFailed) return <Suspense fallback={fallback}>{children}</Suspense>
    return (
      <Failed
        title={t('Couldn’t load this page')}
        body={t('Something went wrong. Try again.')}
        onRetry={() => location.reload()}
      />
    )
  }
}
