/** What Dev Mode may write, and take back, while a file is only viewed. */
export const DEV_FIELDS: ReadonlySet<string> = new Set([
  'pluginData',
  'pluginRelaunchData',
  'sectionStatusInfo',
  'annotations',
  'annotationCategories',
  'annotationMeasurements',
])
