import { SVG_TYPE } from '../../../shared/svg/detect.ts'
import { pickFiles } from '../../boot/pick-files.ts'
import { ACCEPTED_MEDIA } from './import-media.ts'

/** Lets the user choose images and videos. Resolves to an empty list if the user cancels. */
export const pickImageFiles = (multiple = true): Promise<File[]> => pickFiles(ACCEPTED_MEDIA, multiple)

/** Lets the user choose images, videos and SVG files. SVG files become layers that can be edited. */
export const pickImageAndSvgFiles = (): Promise<File[]> => pickFiles(`${ACCEPTED_MEDIA},${SVG_TYPE}`, true)
