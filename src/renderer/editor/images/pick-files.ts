import { ACCEPTED_MEDIA } from './import.ts'

/** Asks for pictures and videos; an empty list when nothing was chosen. */
export function pickImageFiles(multiple = true): Promise<File[]> {
  const input = Object.assign(document.createElement('input'), {
    type: 'file',
    accept: ACCEPTED_MEDIA,
    multiple,
    hidden: true,
  })
  document.body.append(input)
  return new Promise((resolve) => {
    const end = () => {
      resolve([...(input.files ?? [])])
      input.remove()
    }
    input.addEventListener('change', end)
    input.addEventListener('cancel', end)
    input.click()
  })
}
