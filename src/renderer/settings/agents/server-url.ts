/** Adds the missing scheme to a typed URL: http for servers on this device, https for all others. */
export function addUrlScheme(text: string): string {
  const address = text.trim()
  if (!address || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address
  const isHere = /^(?:localhost|127(?:\.\d+){3}|\[::1\])(?![\w.-])/i.test(address)
  return `${isHere ? 'http' : 'https'}://${address}`
}

export const isWebUrl = (address: string): boolean =>
  /^https?:\/\/\S+$/i.test(address) && URL.canParse(address)
