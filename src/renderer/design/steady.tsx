import { type ComponentType, memo, type ReactNode, useRef } from 'react'

type Handler = (...args: unknown[]) => unknown

/**
 * A control that is drawn again only when something it shows changed. Owners make their `on…` handlers anew with
 * each render; the control gets lasting ones that call the latest.
 */
export function steady<Props extends object>(Control: ComponentType<Props>): (props: Props) => ReactNode {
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
