import type { Catalogue } from '../runtime.ts'

/** Turkish for converting a file to a Social file. */
export const convert: Catalogue = {
  'Convert to Social file…': 'Sosyal dosyaya dönüştür…',
  'Convert to Social file': 'Sosyal dosyaya dönüştür',
  'Couldn’t convert to a Social file: {reason}': 'Sosyal dosyaya dönüştürülemedi: {reason}',
  Convert: 'Dönüştür',
  '{n} design moves to Social': '{n} tasarım Sosyal’e taşınacak',
  '{n} designs move to Social': '{n} tasarım Sosyal’e taşınacak',
  '{n} skipped': '{n} atlandı',
  'Copy as a new Social file “{name}”': 'Yeni bir Sosyal dosya olarak kopyala: “{name}”',
  'Convert this file': 'Bu dosyayı dönüştür',
  'Recommended: the Design file stays as it is. The copy holds the pages below.':
    'Önerilen: Tasarım dosyası olduğu gibi kalır. Kopya aşağıdaki sayfaları içerir.',
  'A version is saved first. The file becomes a Social file and keeps its other pages.':
    'Önce bir sürüm kaydedilir. Dosya Sosyal dosya olur ve diğer sayfalarını korur.',
  'Branches and files of an organization keep their kind.': 'Dalların ve kuruluş dosyalarının türü değişmez.',
  'Found · {n} frame': 'Bulundu · {n} çerçeve',
  'Found · {n} frames': 'Bulundu · {n} çerçeve',
  'No frames of a social format’s size were found.':
    'Sosyal biçimlerden birinin boyutunda çerçeve bulunamadı.',
  '→ brand: {brand}': '→ marka: {brand}',
  'Left out: {pages}': 'Dışarıda bırakıldı: {pages}',
  '“{name}” holds {n} designs': '“{name}” içinde {n} tasarım var',
  '“{name}”': '“{name}”',
  'Skip (no format)': 'Atla (biçim yok)',
  'the container is unwrapped, order kept': 'içindekiler sırasıyla dışarı alınır',
  'Converted {n} design to a post': '{n} tasarım gönderiye dönüştürüldü',
  'Converted {n} designs to posts': '{n} tasarım gönderiye dönüştürüldü',
  'Before converting to Social file': 'Sosyal dosyaya dönüştürmeden önce',
  'Made the Social file “{name}”': '“{name}” Sosyal dosyası oluşturuldu',
}
