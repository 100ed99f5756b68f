import { type ComponentType, memo, type ReactNode, useRef } from 'react'

type Handler = (...args: unknown[]) => unknown

/**
 * Wraps a control so that new `on…` handlers alone don't make it render again. Parent components usually create new
 * handlers with every render. The control instead receives permanent functions, which call the latest handlers.
 */
export function memoWithStableHandlers<Props extends object>(
  Control: ComponentType<Props>,
): (props: Props) => ReactNode {
  const Kept = memo(Control) as unknown as ComponentType<object>
  return function Steady(props) {
    const own = useRef({ props, handlers: {} as Record<string, Handler> }).current
    own.props = props
    const passed = { ...props } as Record<string, unknown>
    for (const name in passed)
      if (typeof passed[name] === 'function' && name.startsWith('on'))
        passed[name] = own.handlers[name] ??= (...args) =>
          (own.props as Record<string, Handler | undefined>)[name]?.(...args)
    return <Kept {...passed} />
  }
}
