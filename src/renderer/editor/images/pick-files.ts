import { SVG_TYPE } from '../../../shared/svg/sniff.ts'
import { pickFiles } from '../../boot/pick-files.ts'
import { ACCEPTED_MEDIA } from './import.ts'

/** Asks for pictures and videos; an empty list when nothing was chosen. */
export const pickImageFiles = (multiple = true): Promise<File[]> => pickFiles(ACCEPTED_MEDIA, multiple)

/** The same with SVG drawings, which come in as layers. */
export const pickImagesAndDrawings = (): Promise<File[]> => pickFiles(`${ACCEPTED_MEDIA},${SVG_TYPE}`, true)
