import type { Channels, Role, View } from './types.ts'

type Handler = (sender: View, arg: never) => unknown

/** Runs a handler only for a live view of a role that may use it. */
export class BrowserChannels implements Channels {
  #handlers = new Map<string, { roles: readonly Role[]; run: Handler }>()

  handle<A, R>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => R | Promise<R>) {
    this.#handlers.set(name, { roles, run })
  }

  listen<A>(name: string, roles: readonly Role[], run: (sender: View, arg: A) => void) {
    this.#handlers.set(name, { roles, run })
  }

  #refusal(sender: View, name: string): string | null {
    const handler = this.#handlers.get(name)
    const reason = !handler
      ? 'no such channel'
      : sender.destroyed
        ? 'not a view'
        : handler.roles.includes(sender.role)
          ? null
          : `role ${sender.role}`
    if (reason) console.warn(`[channels] dropped ${name}: ${reason}`)
    return reason
  }

  async call(sender: View, name: string, value: unknown): Promise<unknown> {
    const reason = this.#refusal(sender, name)
    if (reason) throw new Error(`${name}: ${reason}`)
    return await this.#handlers.get(name)!.run(sender, value as never)
  }

  note(sender: View, name: string, value: unknown) {
    // the page's readiness is the platform's own word; the application may listen too
    if (name === 'view:ready' && !this.#handlers.has(name)) return
    if (this.#refusal(sender, name)) return
    try {
      const done = this.#handlers.get(name)!.run(sender, value as never)
      if (done instanceof Promise) done.catch((error) => console.error(`[channels] ${name}:`, error))
    } catch (error) {
      console.error(`[channels] ${name}:`, error)
    }
  }
}
