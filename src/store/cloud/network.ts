import { networkInterfaces } from 'node:os'

/** ms between two looks, and how much later than that one comes once the computer slept. */
const EVERY = 3000
const SLEPT = 20_000

/** Where this computer can be reached from others. What begins with fe80 comes and goes with virtual machines. */
const addresses = () =>
  Object.values(networkInterfaces()).flatMap((each = []) =>
    each.flatMap(({ internal, address }) => (internal || address.startsWith('fe80') ? [] : [address])),
  )

/** Those from which the service was reached: others, as of containers and virtual machines, come and go for themselves. */
const used = new Set<string>()

export const noteUsed = (address: string | undefined): void => void (address && used.add(address))

/** `isLost`: what went over the network until now gets no answer any more. Answers what ends it. */
export function watchNetwork(changed: (isLost: boolean) => void): () => void {
  let known = addresses()
  let last = Date.now()
  const timer = setInterval(() => {
    const [before, slept] = [known, Date.now() - last > EVERY + SLEPT]
    known = addresses()
    last = Date.now()
    const gone = before.filter((address) => !known.includes(address) && used.delete(address))
    const isLost = slept || gone.length > 0
    if (isLost || known.some((address) => !before.includes(address))) changed(isLost)
  }, EVERY)
  timer.unref()
  return () => clearInterval(timer)
}
