import { pickFiles } from '../../boot/pick-files.ts'
import { ACCEPTED_MEDIA } from './import.ts'

/** Asks for pictures and videos; an empty list when nothing was chosen. */
export const pickImageFiles = (multiple = true): Promise<File[]> => pickFiles(ACCEPTED_MEDIA, multiple)
