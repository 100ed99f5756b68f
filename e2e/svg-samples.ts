/**
 * SVG files like those from icon sets and drawing programs. The key says which feature a file tests. All are 200 × 200
 * px.
 */

const svg = (body: string, root = 'viewBox="0 0 200 200"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="200" height="200" ${root}>${body}</svg>`

const RAMP =
  '<stop offset="0" stop-color="#f43"/><stop offset="50%" stop-color="gold"/><stop offset="1" stop-color="#26f"/>'

export const SVG_SAMPLES: Record<string, string> = {
  'line icon': svg(
    `<circle cx="12" cy="12" r="10"/><path d="M8 14s1.5 2 4 2 4-2 4-2M9 9h.01"/>
     <line x1="15" y1="9" x2="15" y2="9"/><polyline points="2 4,2 2,4 2"/>`,
    'viewBox="0 0 24 24" color="teal" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"',
  ),
  'minified icon': svg(
    `<path d="M0 0h24v24H0z" fill="none"/>
     <path fill-rule="evenodd" d="M12 2a10 10 0 100 20 10 10 0 000-20zm0 3a7 7 0 110 14 7 7 0 010-14z"/>
     <path d="M8.5.5.5 8.5V.5zM9 9h6v6H9zm1.5 1.5v3h3v-3z" fill="#c3a"/>`,
    'viewBox="0 0 24 24"',
  ),
  'arcs and smooth curves': svg(
    `<g fill="none" stroke-width="4">
     <path stroke="red" d="M50 50A35 22 30 0 0 90 70"/><path stroke="blue" d="M50 50A35 22 30 1 1 90 70"/>
     <path stroke="green" d="M50 50A35 22 30 1 0 90 70"/><path stroke="black" d="M130 30a1 2 0 0 1 50 10a0 5 0 0 1 0 50"/>
     <path stroke="purple" d="M10 140q20-40 40 0t40 0T130 140t40 0"/><path stroke="orange" d="M10 180c10-30 30-30 40 0s30 20 40 0S120 150 190 185"/></g>`,
  ),
  'sprite of symbols': svg(
    `<defs><symbol id="tick" viewBox="0 0 10 10" fill="none" stroke="currentColor"><path d="M2 5l2 2 4-4"/></symbol>
     <symbol id="box" viewBox="10 10 20 10"><rect x="11" y="11" width="18" height="8" rx="2"/></symbol>
     <circle id="dot" r="12"/><g id="two"><use href="#dot"/><use href="#dot" x="30" fill="tomato"/></g></defs>
     <use href="#tick" width="100" height="100" color="green"/><use xlink:href="#box" x="100" width="90" height="100" fill="#58f"/>
     <use href="#two" x="30" y="130" fill="navy"/><use href="#two" transform="translate(130 130) rotate(45)" opacity=".5"/>`,
  ),
  'classes and entities': `<?xml version="1.0" encoding="utf-8"?>
    <!-- Generator: a drawing program -->
    <!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd" [
      <!ENTITY ns_own "http://example.com/own/"> <!ENTITY warm "fill:#F7931E;">
    ]>${svg(
      `<style type="text/css"><![CDATA[ /* swatches */ .st0{fill:#29ABE2} .st1,.st2{fill:none;stroke:#333;stroke-width:6;stroke-miterlimit:10}
        #hero{fill:rgb(80%,10%,40%)} rect.st0{fill:seagreen} .st2{stroke-dasharray:12,6} .off{display:none} ]]></style>
       <switch><foreignObject requiredExtensions="&ns_own;" width="1" height="1"/><g>
       <circle class="st0" fill="red" cx="50" cy="50" r="35"/><rect class="st0" x="110" y="15" width="70" height="70"/>
       <circle id="hero" class="st0" cx="40" cy="130" r="22"/><circle class="st0" style="&warm;" cx="40" cy="175" r="15"/>
       <polygon class="st1" points="80,185 95,120 110,185 80,185"/><rect class="st2" x="130" y="115" width="54" height="63"/>
       <rect class="off" width="200" height="200"/></g></switch>`,
    )}`,
  'nested transforms': svg(
    `<g transform="translate(100,100)"><g transform="rotate(30) scale(1.5)" fill="#fa0" stroke="#420" stroke-width="2">
     <rect x="-25" y="-15" width="50" height="30" rx="6"/><g transform="matrix(.5 0 0 -.5 0 40)"><path d="M-20 0H20L0 30Z"/></g></g></g>
     <ellipse transform="skewX(-25)" cx="55" cy="30" rx="25" ry="15" fill="#39f"/>
     <rect transform="rotate(-20 160 40) skewY(10)" x="140" y="0" width="40" height="30" fill="#3b6"/>
     <rect transform="scale(2 1)" x="70" y="150" width="25" height="40" rx="8" fill="#93c"/>`,
  ),
  'dashes that have begun before': svg(
    `<g fill="none" stroke="#333" stroke-width="8" stroke-dasharray="30 14 8 14"><path d="M10 20H190" stroke-dashoffset="20"/>
     <path d="M10 50H190" stroke-dashoffset="36"/><path d="M10 80H190" stroke-dashoffset="-10"/><path d="M10 110H190" stroke-dashoffset="44"/>
     <path d="M10 140H190" stroke-dashoffset="12" stroke-linecap="round"/><g stroke-width="5" stroke-dasharray="25" stroke-dashoffset="60"><circle cx="40" cy="174" r="18"/></g></g>`,
  ),
  'gradients on their shape': svg(
    `<linearGradient id="a">${RAMP}</linearGradient><linearGradient id="b" href="#a" x1="0%" y1="0%" x2="100%" y2="100%"/>
     <linearGradient id="c" xlink:href="#a" gradientTransform="rotate(60 .5 .5)"/><radialGradient id="d" href="#a" cx=".3" r=".6"/>
     <rect x="10" y="10" width="180" height="30" fill="url(#a)"/><rect x="10" y="50" width="180" height="40" fill="url('#b')"/>
     <path d="M10 190C10 70 90 70 90 190z" fill="url(#c)"/><ellipse cx="145" cy="145" rx="48" ry="28" transform="rotate(30 145 145)" fill="url(#d)"/>`,
  ),
  'gradients in user space': svg(
    `<defs><linearGradient id="a" gradientUnits="userSpaceOnUse" x1="20" y1="180" x2="180" y2="120" gradientTransform="matrix(1 0 .4 -1 -40 200)">${RAMP}</linearGradient>
     <linearGradient id="b" gradientUnits="userSpaceOnUse" href="#a" x1="10%" x2="90%" y1="0" y2="0" gradientTransform=""/>
     <radialGradient id="c" cx="0" cy="0" r="1" gradientUnits="userSpaceOnUse" gradientTransform="translate(100 155) rotate(20) scale(80 30)">
     <stop style="stop-color:#063"/><stop offset="1" style="stop-color:#0c9;stop-opacity:0"/></radialGradient></defs>
     <circle cx="50" cy="50" r="40" fill="url(#a)"/><rect x="110" y="14" width="72" height="72" fill="none" stroke="url(#a)" stroke-width="8"/>
     <line x1="10" x2="190" y1="105" y2="105" stroke="url(#b)" stroke-width="10"/>
     <rect x="10" y="120" width="180" height="70" fill="url(#c)" fill-opacity=".8"/><circle cx="185" cy="185" r="10" fill="url(#gone) red"/>`,
  ),
  clips: svg(
    `<defs><path id="ring" clip-rule="evenodd" d="M10 10h80v80H10zM30 30h40v40H30z"/>
     <clipPath id="a"><use xlink:href="#ring"/></clipPath><clipPath id="b" transform="translate(0 5)"><circle cx="60" cy="45" r="45"/></clipPath>
     <clipPath id="c" clipPathUnits="objectBoundingBox"><path d="M.5 0L1 1H0z"/></clipPath>
     <clipPath id="e"><path d="M110 100h50v50h-50z"/><path d="M140 120v50h50v-50z"/></clipPath>
     <clipPath id="d"><circle cx="30" cy="40" r="30"/><rect x="40" y="30" width="110" height="20" transform="rotate(8)"/></clipPath></defs>
     <g clip-path="url(#a)"><rect width="100" height="100" fill="pink"/><g style="clip-path:url(#b)"><rect width="100" height="100" fill="crimson"/></g></g>
     <rect x="110" y="10" width="80" height="80" fill="#28c" clip-path="url(#c)"/><rect width="200" height="200" fill="#a5c" clip-path="url(#e)"/>
     <g transform="translate(20 110)" clip-path="url(#d)"><rect width="200" height="40" fill="#693"/><rect y="40" width="200" height="40" fill="#fc3"/></g>`,
  ),
  opacities: svg(
    `<g opacity="50%"><circle cx="45" cy="50" r="35" fill="red"/><circle cx="75" cy="50" r="35" fill="blue"/></g>
     <rect x="130" y="20" width="50" height="60" fill="#0a08" stroke="hsl(280 60% 40%)" stroke-opacity=".6" stroke-width="16"/>
     <g opacity=".5"><rect x="20" y="120" width="60" height="60" opacity=".8" fill="rgba(0,0,0,.7)" stroke="red" stroke-width="12"/></g>
     <g visibility="hidden"><rect x="100" y="100" width="100" height="100"/><circle cx="150" cy="150" r="30" visibility="visible" fill="olive"/></g>`,
  ),
  'open paths with fill and stroke': svg(
    `<g fill="#fd8" stroke="#a30" stroke-width="6" stroke-linejoin="round" stroke-linecap="round">
     <path d="M20 80Q50-20 80 80"/><polyline points="110,80 130,20 160,60 185,20"/>
     <path d="M20 120H80V180H20V120"/><path d="M110 180l35-60 35 60" stroke="none"/></g>`,
  ),
  'millimetres and inner drawings': svg(
    `<g id="layer1" transform="translate(-10,-20)"><rect x="12" y="22" width="5mm" height="10pt" style="fill:#808;stroke:none"/>
     <circle cx="95%" cy="60%" r="15%" style="fill:#08f;stroke:#000;stroke-width:.79375px"/></g>
     <svg x="2" y="27" width="30" height="20" viewBox="0 0 10 10" preserveAspectRatio="xMaxYMin meet"><circle cx="5" cy="5" r="5" fill="#e50"/></svg>
     <svg x="35" y="30" width="15" height="20" viewBox="0 0 10 10" preserveAspectRatio="none"><circle cx="5" cy="5" r="5" fill="#0a5"/></svg>`,
    'viewBox="0 0 52.916667 52.916667"',
  ),
  'half a size, and parts as large as what is around them': svg(
    `<symbol id="s" viewBox="0 0 8 8"><path d="M1 1h6v6z" fill="#28c"/></symbol><use href="#s"/>
     <svg viewBox="0 0 4 2"><circle cx="1" cy="1" r="25%" fill="gold"/></svg>`,
    'viewBox="-50 -50 100 100"',
  ).replace(' height="200"', ''),
}
