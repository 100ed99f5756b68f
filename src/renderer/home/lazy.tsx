import { Component, type ComponentType, type ReactNode, Suspense, useEffect, useState } from 'react'
import { t } from '../../shared/i18n/index.ts'
import { LoadErrorMessage } from './EmptyLocation.tsx'
import { showError } from './messages.ts'

/**
 * Returns a component whose code is loaded when it is first shown, so that the page appears sooner. React's `lazy`
 * would show such a component a third of a second late, and crash the page if its code can't be loaded.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  /**
   * Called if the code can't be loaded. It should reset the state that showed the component, so that the user can try
   * again.
   */
  onLoadFailed: (props: Props) => void,
): ComponentType<Props> {
  let known: ComponentType<Props> | null = null
  return function Later(props: Props) {
    const [Part, setPart] = useState(() => known)
    // loads the code only once, even if the props change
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
          onLoadFailed(props)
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

/**
 * Shows a page whose code is loaded when it is needed, or an error message if that fails. The code can be missing after
 * an update, which changes its URL.
 */
export class LazyPage extends Component<ArrivingProps, { hasFailed: boolean }> {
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
      <LoadErrorMessage
        title={t('Couldn’t load this page')}
        body={t('Something went wrong. Try again.')}
        onRetry={() => location.reload()}
      />
    )
  }
}
