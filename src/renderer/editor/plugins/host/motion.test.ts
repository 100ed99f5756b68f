/*
 * Runs plugin scripts that animate a rectangle and compares their whole log with an exact list.
 * The expected values therefore stand in the order in which the script logs them, and an
 * additional log call breaks the test. BOX is placed before each script and supplies the layers
 * and a helper that turns a thrown error into its message. Scripts with async steps also close the
 * plugin in their catch, so a failure ends up in the log.
 */
import { expect, test } from 'vitest'
import { emptyDocument, runPluginAndGetLog } from './fixture.ts'

/**
 * The box is put into the frame because a top-level frame is the timeline and can't be animated
 * itself. refusal returns "fine" if nothing was thrown, so a missing refusal shows up in the log.
 */
const BOX = `
const frame = vuzir.createFrame()
const box = vuzir.createRectangle()
frame.appendChild(box)
const refusal = (run) => { try { run(); return 'fine' } catch (error) { return error.message } }
`

test('a plugin animates layers by keyframes', async () => {
  const engine = await emptyDocument()
  // track puts its values half a second apart: 0, 90 and 180 are placed at 0, 0.5 and 1. Assigning
  // manualKeyframeTracks replaces the whole set, so the opacity track is gone afterwards and only
  // ROTATION is left.
  const logged = await runPluginAndGetLog(
    engine,
    `${BOX}
    const track = (...values) => ({
      keyframes: values.map((value, i) => ({ timelinePosition: i / 2, value: { type: 'FLOAT', value } })),
    })
    box.applyManualKeyframeTrack('OPACITY', track(0, 1))
    console.log(box.manualKeyframeTracks.OPACITY.keyframes.map(({ timelinePosition, value }) => [timelinePosition, value.value]))
    box.manualKeyframeTracks = { ROTATION: track(0, 90, 180) }
    console.log(Object.keys(box.manualKeyframeTracks), box.manualKeyframeTracks.ROTATION.keyframes.length)
    box.removeManualKeyframeTrack('ROTATION')
    console.log(Object.keys(box.manualKeyframeTracks))
    const [timeline] = frame.timelines
    frame.setTimelineDuration(timeline.id, 3)
    console.log(frame.timelines[0].duration)
    console.log(refusal(() => frame.applyManualKeyframeTrack('OPACITY', track(1))))
    console.log(refusal(() => box.applyManualKeyframeTrack('NAME', track(1))).slice(0, 61))
    console.log(refusal(() => frame.setTimelineDuration(timeline.id, '2')))
    vuzir.closePlugin()`,
  )
  // A console.log call with two arguments gives two entries, hence ['ROTATION'] followed by its 3
  // keyframes. The later 3 is the new duration of the timeline.
  expect(logged).toEqual([
    [
      [0, 0],
      [0.5, 1],
    ],
    ['ROTATION'],
    3,
    [],
    3,
    'in applyManualKeyframeTrack: Do not animate top-level frames: animate their children or descendants instead (the frame is the timeline)',
    'in applyManualKeyframeTrack: field: "NAME" can\'t be keyframed',
    'in setTimelineDuration: Expected a number of seconds',
  ])
})

test('a plugin applies animation styles to layers, including custom styles of the file', async () => {
  // The delay is part of the offset that is read back: an offset of 1 and a delay of 0.5 give 1.5,
  // and a delay of 1 alone gives "Scale1". An entry can be added by the style's name or by an
  // object with a styleId. The removal is made through style but read through own, so both must
  // show the same state.
  const logged = await runPluginAndGetLog(
    await emptyDocument(),
    `${BOX}
    console.log(vuzir.motion.vuzirAnimationStyles().some(({ styleId }) => styleId === 'Opacity'))
    const id = box.applyAnimationStyle('Opacity', { timelineOffset: 1, props: { delay: 0.5, type: 'fadeIn' } })
    const [entry] = box.animationStyles
    console.log(entry.id === id, entry.styleId, entry.timelineOffset)
    box.removeAnimationStyle(id)
    const style = vuzir.createCustomAnimationStyle()
    style.name = 'Ours'
    const run = async () => {
      await style.addAnimationEntryAsync('Opacity', {})
      await style.addAnimationEntryAsync({ styleId: 'Scale' }, { delay: 1 })
      const [own] = await vuzir.getLocalCustomAnimationStylesAsync()
      console.log(own.name, own.animationEntries.map(({ styleId, timelineOffset }) => styleId + timelineOffset))
      const binding = box.applyAnimationStyle(own.id, { type: 'CUSTOM' })
      console.log(box.animationStyles.map(({ id, name }) => [id === binding, name]))
      style.removeAnimationEntry(own.animationEntries[0].id)
      console.log(own.animationEntries.length, refusal(() => { own.animationEntries = [] }).slice(0, 23))
      style.remove()
      console.log((await vuzir.getLocalCustomAnimationStylesAsync()).length)
      vuzir.closePlugin()
    }
    run().catch((error) => { console.log(error.message); vuzir.closePlugin() })`,
  )
  // The 1 is the number of entries left after one of two was removed. An empty list of entries is
  // refused, and only the start of that message is compared. The final 0 shows that the removed
  // style is no longer listed.
  expect(logged).toEqual([
    true,
    true,
    'Opacity',
    1.5,
    'Ours',
    ['Opacity0', 'Scale1'],
    [[true, 'Ours']],
    1,
    'in set_animationEntries',
    0,
  ])
})

test('a plugin changes the animations of a layer, even if a custom style has the name of a built-in one', async () => {
  // The custom style is deliberately named like the built-in "Opacity", and applying "Opacity"
  // must still choose the built-in one. In the new list, the kept entry carries its id, so its
  // duration of 2 survives, while "Rotation" has no id and is added. The style ids are sorted
  // before they are logged, so the order of the layer's list isn't tested. Filtering the list down
  // to the custom style must keep the id of its binding.
  const logged = await runPluginAndGetLog(
    await emptyDocument(),
    `${BOX}
    const run = async () => {
      const ours = vuzir.createCustomAnimationStyle()
      ours.name = 'Opacity'
      await ours.addAnimationEntryAsync('Scale', {})
      // a file's style of the same name is another one
      const id = box.applyAnimationStyle('Opacity', { visible: false })
      console.log(box.animationStyles.map(({ styleId, visible }) => [styleId, visible]))
      const edited = box.editAnimationStyle(id, { duration: 2, visible: true, props: { type: 'fadeOut' } })
      console.log(edited.duration, edited.visible, edited.props.type)
      const [kept] = box.animationStyles
      box.animationStyles = [{ type: 'CUSTOM', styleId: ours.id, timelineOffset: 1 }, kept, { styleId: 'Rotation' }]
      console.log(box.animationStyles.map(({ styleId }) => styleId === ours.id ? 'ours' : styleId).sort())
      console.log(box.animationStyles.find((each) => each.id === id).duration)
      const [{ id: binding }] = box.animationStyles.filter(({ type }) => type === 'CUSTOM')
      box.animationStyles = box.animationStyles.filter(({ type }) => type === 'CUSTOM')
      console.log(box.animationStyles.map((each) => each.id === binding))
      for (const wrong of [
        () => box.applyAnimationStyle(ours.id),
        () => box.applyAnimationStyle('Opacity', { type: 'OWN' }),
        () => box.applyAnimationStyle(ours.id, { type: 'CUSTOM', duration: 1 }),
        () => box.applyAnimationStyle('Text'),
        () => box.editAnimationStyle('9:9', {}),
        () => { box.animationStyles = 'none' },
        () => { ours.name = '   ' },
      ]) console.log(refusal(wrong).replace(ours.id, 'ours').slice(0, 75))
      vuzir.closePlugin()
    }
    run().catch((error) => { console.log(error.message); vuzir.closePlugin() })`,
  )
  // The last seven entries belong to the seven wrong calls, in the same order. The custom style's
  // id is replaced by "ours" and the messages are cut to 75 characters, so the expected texts end
  // in the middle of a word. The message for 9:9 has a part that varies before the fixed ending,
  // so it is matched by a pattern.
  expect(logged).toEqual([
    [['Opacity', false]],
    2,
    true,
    'fadeOut',
    ['Opacity', 'Rotation', 'ours'],
    2,
    [true],
    'in applyAnimationStyle: ours is a custom animation style: apply it with {ty',
    'in applyAnimationStyle: type: "VUZIR" or "CUSTOM"',
    'in applyAnimationStyle: {type: "CUSTOM"} takes only timelineOffset: a custo',
    'in applyAnimationStyle: Text animates text layers only',
    expect.stringMatching(/^in editAnimationStyle: .+ has no animation style 9:9/),
    'in set_animationStyles: animationStyles: an array of {styleId, name, durati',
    'in set_name: name: a non-empty string',
  ])
})
