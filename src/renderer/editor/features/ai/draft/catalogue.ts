/** A building block for screens, such as a navigation bar, as it is described to the model that plans a screen. */
export interface KitBlock {
  /**
   * Links three places: a plan names a block by this id, buildDraft keeps that block only if the
   * kit lists the id, and the builder is looked up under the same id. An id without a builder adds
   * no layers and raises no error. Web and app builders are merged into one record, so an id used
   * in both lists would get the app builder in web kits too.
   */
  id: string
  /**
   * buildDraft doesn't read this text, so rewording it leaves the layers built from a given plan
   * unchanged.
   */
  description: string
  /** The names of the block's properties, each with a description of its content. */
  props: Readonly<Record<string, string>>
}

/**
 * Property names are plain strings here, so the compiler doesn't notice when one differs from the
 * name a builder reads. readText and readList then return their fallback, and the content is
 * missing without an error.
 */
const defineBlock = (id: string, description: string, props: Record<string, string>): KitBlock => ({
  id,
  description,
  props,
})

/**
 * Shared by the standard and the wireframe web kit, so an edit reaches both. Lists marked “same
 * order” are paired by index. A table row contains commas itself: readList splits “Ada, 3” into
 * two entries with its default separator, but text with line breaks is split only at those, which
 * keeps each row whole. A price such as $1,200 also stays whole, because a comma before a digit
 * doesn't separate.
 */
export const WEB_BLOCKS: readonly KitBlock[] = [
  defineBlock('nav', 'Top navigation bar: brand, links, a call to action button', {
    brand: 'brand name',
    links: 'list of 3–5 link labels',
    cta: 'button label',
  }),
  defineBlock('hero', 'Hero: headline, supporting text, buttons, an image', {
    eyebrow: 'short label above the title',
    title: 'headline',
    body: 'one or two sentences',
    primary: 'primary button label',
    secondary: 'secondary button label',
    image: 'what the image shows',
  }),
  defineBlock('logo-row', 'A row of customer or partner logos', {
    title: 'short heading',
    logos: 'list of 4–6 company names',
  }),
  defineBlock('feature-grid', 'A grid of features, each with a title and text', {
    title: 'section heading',
    body: 'section intro',
    features: 'list of 3–6 feature titles',
    details: 'list of one-sentence descriptions, same order',
  }),
  defineBlock('stats', 'A row of key numbers', {
    values: 'list of 3–4 numbers like 98%',
    labels: 'list of labels, same order',
  }),
  defineBlock('pricing', 'Pricing plans side by side', {
    title: 'section heading',
    plans: 'list of 2–3 plan names',
    prices: 'list of prices like $12/mo, same order',
    features: 'list of 3–5 features every plan lists',
    cta: 'button label',
  }),
  defineBlock('testimonial', 'A customer quote with its author', {
    quote: 'the quote',
    author: 'name',
    role: 'role and company',
  }),
  defineBlock('faq', 'Frequently asked questions', {
    title: 'section heading',
    questions: 'list of 3–6 questions',
    answers: 'list of short answers, same order',
  }),
  defineBlock('cta', 'A closing call to action band', {
    title: 'headline',
    body: 'one sentence',
    cta: 'button label',
  }),
  defineBlock('form', 'A form: fields and a submit button', {
    title: 'heading',
    fields: 'list of field labels',
    submit: 'button label',
  }),
  defineBlock('table', 'A data table', {
    title: 'heading',
    columns: 'list of 3–5 column names',
    rows: 'list of rows, each a comma-separated line of cells',
  }),
  defineBlock('footer', 'Footer: brand, link columns, legal line', {
    brand: 'brand name',
    links: 'list of 4–8 link labels',
    legal: 'copyright line',
  }),
]

/**
 * Shared by both app kits. A description of a property with several entries must begin with
 * “list”, here and in the web blocks, because the layout test fills exactly those properties with
 * arrays. In paired lists, a blank entry holds its place: readList turns “a”, “”, “b” into three
 * entries as long as one has content, so “b” still belongs to the third item.
 */
export const APP_BLOCKS: readonly KitBlock[] = [
  defineBlock('status-bar', "The phone's status bar (time, signal, battery)", { time: 'like 9:41' }),
  defineBlock('top-bar', 'Screen title bar with optional back and action', {
    title: 'screen title',
    back: '"yes" to show a back arrow',
    action: 'action label at the right',
  }),
  defineBlock('search', 'A search field', { placeholder: 'placeholder text' }),
  defineBlock('chips', 'A row of filter chips', {
    chips: 'list of 3–6 chip labels',
    selected: "the selected chip's label",
  }),
  defineBlock('list-rows', 'A list of rows with title, subtitle and trailing value', {
    title: 'section heading',
    items: 'list of row titles',
    subtitles: 'list of subtitles, same order',
    values: 'list of trailing values, same order',
  }),
  defineBlock('card', 'A card with an image, title, text and button', {
    image: 'what the image shows',
    title: 'card title',
    body: 'one or two sentences',
    cta: 'button label',
  }),
  defineBlock('profile-header', 'A profile header: avatar, name, details, stats', {
    name: "person's name",
    detail: 'handle or role',
    stats: 'list of 2–3 stats like 120 Posts',
  }),
  defineBlock('settings-list', 'Grouped settings rows with switches or values', {
    title: 'group heading',
    items: 'list of setting names',
    values: 'list of values or On / Off, same order',
  }),
  defineBlock('form-fields', 'Labelled input fields', {
    title: 'heading',
    fields: 'list of field labels',
    placeholders: 'list of placeholders, same order',
  }),
  defineBlock('buttons', 'Primary and secondary buttons stacked', {
    primary: 'primary label',
    secondary: 'secondary label',
  }),
  defineBlock('empty-state', 'An empty state: illustration, title, text, button', {
    title: 'title',
    body: 'one sentence',
    cta: 'button label',
  }),
  defineBlock('chat', 'A conversation of message bubbles', {
    messages: 'list of 3–6 messages, alternating them and me, starting with them',
  }),
  defineBlock('checkout-summary', 'An order summary with line items and a total', {
    items: 'list of item names',
    prices: 'list of prices, same order',
    total: 'the total',
    cta: 'button label',
  }),
  defineBlock('tab-bar', 'The bottom tab bar', {
    tabs: 'list of 3–5 tab labels',
    selected: "the selected tab's label",
  }),
]
