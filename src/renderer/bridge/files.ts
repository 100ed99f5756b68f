/**
 * A page may not know where a file lies on the disk; the main process may. It asks the browser about the
 * file that stands here under its number.
 */
const files = new Map<number, File>()
let last = 0

Object.defineProperty(window, '__fileNumbered', {
  value: (number: number) => {
    const file = files.get(number)
    files.delete(number)
    return file
  },
})

export function fileNumber(file: File): number {
  files.set(++last, file)
  return last
}
