import { networkInterfaces } from 'node:os'

/** How often to check the network, in ms. */
const CHECK_INTERVAL = 3000
/** If a check runs this much later than planned, the device has slept. In ms. */
const SLEEP_THRESHOLD = 20_000

/**
 * Returns the device's IP addresses in its networks. Addresses that begin with fe80 are left out, since virtual
 * machines add and remove them.
 */
const localAddresses = () =>
  Object.values(networkInterfaces()).flatMap((each = []) =>
    each.flatMap(({ internal, address }) => (internal || address.startsWith('fe80') ? [] : [address])),
  )

/**
 * The device's addresses from which it has reached the service. Only the loss of one of them breaks connections.
 * Others, such as those of containers, come and go without effect.
 */
const usedAddresses = new Set<string>()

/** Notes the address from which the device has just reached the service. */
export const noteUsedAddress = (address: string | undefined): void =>
  void (address && usedAddresses.add(address))

/**
 * Calls `onChange` when the device's network has changed. `isLost` means that open connections are dead. Returns a
 * function that ends the checks.
 */
export function watchNetwork(onChange: (isLost: boolean) => void): () => void {
  let known = localAddresses()
  let last = Date.now()
  const timer = setInterval(() => {
    const [before, slept] = [known, Date.now() - last > CHECK_INTERVAL + SLEEP_THRESHOLD]
    known = localAddresses()
    last = Date.now()
    const gone = before.filter((address) => !known.includes(address) && usedAddresses.delete(address))
    const isLost = slept || gone.length > 0
    if (isLost || known.some((address) => !before.includes(address))) onChange(isLost)
  }, CHECK_INTERVAL)
  timer.unref()
  return () => clearInterval(timer)
}
