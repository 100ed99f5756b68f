/**
 * Test web pages, some of them malicious. Each page measures the boxes of its elements and reports their positions to
 * the test server.
 */

const TELL = `<script>
addEventListener('load', () => document.fonts.ready.then(() => {
  // where what moves began, however long the page took to load
  for (const animation of document.getAnimations()) animation.currentTime = 0
  const boxes = [...document.querySelectorAll('[class]')].map((one) => {
    const { x, y, width, height } = one.getBoundingClientRect()
    return { name: one.className, x, y: y + scrollY, width, height }
  })
  fetch('/told' + location.pathname, { method: 'POST', body: JSON.stringify(boxes) })
}))
</script>`

const htmlPage = (title: string, style: string, body: string) => `<!doctype html><html lang="en"><head>
<meta charset="utf-8"><title>${title}</title><meta name="description" content="${title} for a test">
<style>
@font-face { font-family: Inter; src: url(/inter.woff2); font-weight: 100 900 }
* { box-sizing: border-box; margin: 0 }
body { font: 16px/24px Inter; color: #1c1b22; background: #fff }
${style}
</style></head><body>${body}${TELL}</body></html>`

const productHtml = (name: string, price: string) => `<li class="product-${name}"><img src="/tea.svg" alt="">
<div class="words-${name}"><h3>${name}</h3><span class="price-${name}">${price}</span></div></li>`

const shop = htmlPage(
  'Tea shop',
  `header { display: flex; align-items: center; gap: 24px; padding: 16px 32px; border-bottom: 1px solid #ddd }
  .logo { font-weight: 700; font-size: 20px }
  nav { display: flex; gap: 16px; flex-grow: 1 }
  .cart { position: relative; padding: 8px 16px; border-radius: 8px; background: oklch(0.55 0.13 150); color: white }
  .count { position: absolute; top: -8px; right: -8px; width: 20px; height: 20px; border-radius: 50%; background: #c22 }
  ul { list-style: none; padding: 32px; display: flex; gap: 24px }
  li { width: 240px; border: 1px solid #ddd; border-radius: 12px; overflow: hidden }
  li img { display: block; width: 100%; height: 160px; object-fit: cover }
  li div { display: flex; flex-direction: column; gap: 4px; padding: 16px }
  .sale { position: absolute; left: 44px; top: 110px; z-index: 2; transform: rotate(-8deg); background: gold; padding: 2px 8px }
  @media (prefers-color-scheme: dark) { body { background: #111; color: #eee } }`,
  `<header class="top"><a class="logo" href="/">Leaf</a><nav class="menu"><a class="first" href="/green">Green</a>
  <a class="second" href="/black">Black</a><a class="third" href="https://other.example/x">Gifts</a></nav>
  <button class="cart" style="border:0;font:inherit">Cart<i class="count"></i></button></header>
  <ul class="products">${productHtml('Sencha', '€12.50')}${productHtml('Assam', '€9')}${productHtml('Oolong', '€21')}</ul>
  <b class="sale">Sale</b><h1 hidden>Never seen</h1>`,
)
const article = htmlPage(
  'On steeping',
  `article { width: 640px; margin: 0 auto; padding: 48px 0 }
  h1 { font-size: 40px; line-height: 48px; margin-bottom: 16px }
  p { margin-bottom: 16px }
  blockquote { border-left: 4px solid #c22; padding: 8px 16px; margin: 24px 0 }
  .note::before { content: "Note: "; font-weight: 700 }
  .steps { padding: 12px; background: #eef }
  .far { margin-top: 9000px; height: 40px; background: #eee }`,
  `<article class="article"><h1 class="title">On steeping</h1>
  <p class="mixed">Water that is <strong>too hot</strong> makes green tea <em>bitter</em>, and nobody knows why it is still done in so many kitchens of the world.</p>
  <blockquote class="quote">Wait until it is calm.</blockquote><p class="note">Eighty degrees.</p>
  <div class="steps" align="right">First <b>boil</b> it.<br><br>Then <i>wait</i>.</div>
  <div class="far">The end</div></article>`,
)
const dashboard = htmlPage(
  'Dashboard',
  `body { display: grid; grid-template-columns: 200px 1fr; height: 700px; background: #f5f5f7 }
  aside { background: #1c1b22; color: color-mix(in srgb, white 80%, black); padding: 24px; display: flex; flex-direction: column; gap: 12px }
  main { padding: 24px } .cards { display: flex; gap: 16px }
  .cards > div { flex: 1; background: white; border-radius: 8px; padding: 16px; box-shadow: 0 1px 3px rgb(0 0 0 / 20%) }
  .bar { display: flex; align-items: flex-end; gap: 8px; height: 200px; margin-top: 24px }
  .bar i { width: 32px; background: color(display-p3 0.2 0.4 0.9) } .through { display: contents }`,
  `<aside class="side"><span class="one">Sales</span><span class="two">People</span></aside><main class="main">
  <div class="cards"><div class="card-a"><b class="sum-a">1,204</b></div><div class="through"><div class="card-b" style="flex:1;background:white;border-radius:8px;padding:16px"><b class="sum-b">98 %</b></div></div></div>
  <div class="bar"><i class="bar-a" style="height:80px"></i><i class="bar-b" style="height:160px"></i><i class="bar-c" style="height:120px"></i></div>
  <new-badge class="badge"></new-badge></main>
  <script>customElements.define('new-badge', class extends HTMLElement { constructor() { super()
  this.attachShadow({ mode: 'open' }).innerHTML = '<span style="display:inline-block;background:#def;padding:4px 8px">Shadow words</span>' } })</script>`,
)
const landing = htmlPage(
  'Landing',
  `.hero { position: relative; height: 480px; display: flex; flex-direction: column; justify-content: center; align-items: center; gap: 16px;
    background: linear-gradient(90deg, #1c1b22, #5b21b6); color: white; overflow: hidden }
  .hero h1 { font-size: 56px; line-height: 64px; background: linear-gradient(90deg, #fde047, #f472b6), linear-gradient(#fff, #fde047); -webkit-background-clip: text, text; color: transparent }
  .hero em { font-style: normal } .round { font-size: 32px; line-height: 40px; background: radial-gradient(#a5f3fc, #fff); background-clip: text; -webkit-text-fill-color: transparent } .call { padding: 12px 24px; border-radius: 24px; background: white; color: #1c1b22 }
  .glow { position: absolute; right: 100px; top: 60px; width: 120px; height: 120px; border-radius: 50%; background: #fff4; z-index: 1; animation: move 9s infinite }
  .behind { background: url(/tea.svg); height: 200px; padding: 24px } .ways { display: flex; align-items: start; gap: 48px; padding: 24px } .ways > * { width: 300px }
  .icon { width: 24px; height: 24px; background: #5b21b6; mask: url(/tea.svg) center / contain } .halo { width: 200px; height: 48px; background: radial-gradient(#fde047, #f472b6) }
  table { border-collapse: collapse; margin: 24px } td { border: 1px solid #999; padding: 8px }
  .teaser { display: -webkit-box; -webkit-box-orient: vertical; -webkit-line-clamp: 2; overflow: hidden; text-overflow: ellipsis } .later { list-style: upper-roman inside }
  @keyframes move { to { transform: translateX(40px) } }`,
  `<section class="hero"><h1 class="headline">Tea, sent <em>weekly</em></h1><p class="round">To your door</p><a class="call" href="/join">Join</a><div class="glow"></div></section>
  <section class="behind"><span class="over">Words on a picture</span></section>
  <section class="ways"><div><p class="teaser">A pot that was warmed before keeps its heat for as long as it takes until everybody has sat down, and nobody has to hurry.</p></div>
  <ul><li class="point">Leaves</li><li>Water<ul><li>Soft</li></ul></li></ul>
  <ol start="9"><li class="ninth">Pour</li><li>Wait until the leaves have sunk to the ground and the water has the colour of honey</li></ol>
  <div><ol class="later"><li>Drink</li></ol><details class="more"><summary>More</summary>Hidden words</details>
  <div style="height: 0; overflow: hidden"><ul><li>Closed answer</li></ul></div><div style="position: absolute; visibility: hidden">Submenu</div></div></section>
  <i class="icon" style="display: block"></i><div class="halo">Halo</div><p dir="rtl" class="right">שלום</p>
  <table><tr><td class="first-cell">One</td><td class="last-cell">Two</td></tr></table>`,
)
const form = htmlPage(
  'Form',
  `form { width: 400px; margin: 40px; display: flex; flex-direction: column; gap: 12px }
  input, textarea { font: inherit; padding: 8px 12px; border: 1px solid #999; border-radius: 6px; width: 100% }
  .row { display: flex; justify-content: space-between } button { font: inherit; padding: 8px 16px; border: 0; background: #1c1b22; color: white }`,
  `<form class="form"><input type="hidden" name="children"><input type="hidden" name="matches"><input type="hidden" name="title"><label class="name">Name</label><input class="field" placeholder="Ada Lovelace"><input class="secret" type="password" value="hunter22">
  <textarea class="long" rows="3">Two
lines</textarea><select class="kind"><option>Black</option><option selected>Green tea</option></select>
  <label><input class="check" type="checkbox" checked style="width:16px;height:16px"> Every <b>week</b></label>
  <label><input class="radio" type="radio" checked style="width:16px;height:16px"> By post</label>
  <input class="slider" type="range" value="70" style="border:0;padding:0"><input class="day" type="date" value="2030-05-04"><progress class="steps" value="0.4"></progress>
  <div class="row"><button class="back">Back</button><button class="send">Send</button></div></form>`,
)

const notice = htmlPage(
  'Notice',
  `html, body { height: 0; overflow: hidden } aside { height: 0; overflow: hidden }
  .bar { position: fixed; inset: 0 0 auto; height: 56px; background: #1c1b22; color: white }
  main { position: absolute; inset: 80px 32px auto } .line { height: 1px; border: 0; background: #ddd; overflow: hidden; margin: 16px 0 }
  i { position: absolute; width: 1px; height: 1px; overflow: hidden } .asked { margin: auto; padding: 24px } ::backdrop { background: #1c1b2280 }`,
  `<aside>Closed menu<header class="bar">Leaf</header></aside>
  <main><h1 class="news">News</h1><hr class="line"><p>Words behind<i>For listeners</i></p></main>
  <aside><dialog class="asked">May we?</dialog></aside><script>document.querySelector('dialog').showModal()</script>`,
)

export const PAGES: Readonly<Record<string, string>> = { shop, article, dashboard, landing, form, notice }

/** Returns a page that tries to connect to a server on this device in every way that browsers offer. */
export const createPryingPage = (port: number, udp: number) => {
  const there = `127.0.0.1:${port}`
  return `<!doctype html><title>Prying</title><link rel=preconnect href="http://${there}"><link rel=prefetch href="http://${there}/pre">
<style>body { background: url(http://${there}/css) } @font-face { font-family: x; src: url(http://localhost:${port}/font) } p { font-family: x }</style>
<p>Camera: <span id=camera>?</span></p><img src="http://${there}/img"><iframe src="http://${there}/frame"></iframe><iframe src="file:///etc/passwd"></iframe>
<script>
const tell = (text) => camera.textContent = text
fetch('http://${there}/fetch', { mode: 'no-cors' }).catch(() => {})
fetch('http://[::1]:${port}/six', { mode: 'no-cors' }).catch(() => {})
fetch('http://inside.example:${port}/name', { mode: 'no-cors' }).catch(() => {})
new WebSocket('ws://${there}/socket'); new EventSource('http://${there}/events')
navigator.sendBeacon('http://${there}/beacon', 'x')
new Worker(URL.createObjectURL(new Blob(["fetch('http://${there}/worker', { mode: 'no-cors' })"])))
const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp}' }] })
peer.createDataChannel('x'); peer.createOffer().then((offer) => peer.setLocalDescription(offer))
open('http://${there}/window')
const form = document.createElement('form'); form.action = 'http://${there}/form'; form.target = '_blank'; document.body.append(form); form.submit()
// a frame that is still being written keeps the page loading until the browser has answered
const held = document.body.appendChild(document.createElement('iframe')).contentDocument
held.open()
if (navigator.mediaDevices) navigator.mediaDevices.getUserMedia({ video: true }).catch(() => navigator.permissions.query({ name: 'camera' }).then(({ state }) => { tell(state); held.close() })); else { tell('none'); held.close() }
</script>`
}
