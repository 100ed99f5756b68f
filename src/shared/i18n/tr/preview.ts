import type { Catalogue } from '../index.ts'

/** Previews: the share dialog's view, the store's sentences, the viewer's page. */
export const preview: Catalogue = {
  'Preview published': 'Önizleme yayımlandı',
  'Preview published. Its address is copied': 'Önizleme yayımlandı. Adresi kopyalandı',
  '{email} published this preview. Log in with that account to unpublish it.':
    'Bu önizlemeyi {email} yayınladı. Yayından kaldırmak için o hesapla giriş yap.',
  'Another account published this preview. Log in with it to unpublish it.':
    'Bu önizlemeyi başka bir hesap yayınladı. Yayından kaldırmak için o hesapla giriş yap.',
  'Preview unpublished': 'Önizleme yayından kaldırıldı',
  'Preview exported ({size} MB)': 'Önizleme dışa aktarıldı ({size} MB)',
  "Couldn't publish the preview: {error}": 'Önizleme yayımlanamadı: {error}',
  "Couldn't unpublish the preview: {error}": 'Önizleme yayından kaldırılamadı: {error}',
  "Couldn't export the preview: {error}": 'Önizleme dışa aktarılamadı: {error}',
  'Export as HTML…': 'HTML olarak dışa aktar…',
  'Publish again': 'Yeniden yayımla',
  'A copy to look at: whoever has its address opens it in a browser, without an account.':
    'Bakmak için bir kopya: adresi olan herkes, hesap gerekmeden tarayıcıda açar.',
  Unpublish: 'Yayından kaldır',
  'People can': 'İnsanlar şunları yapabilir',
  'Inspect layers': 'Katmanları incele',
  'Export layers': 'Katmanları dışa aktar',
  'Address works': 'Adresin süresi',
  'Until you unpublish it': 'Sen yayından kaldırana kadar',
  'Sharing previews needs a file in the workspace':
    'Önizleme paylaşmak için dosyanın çalışma alanında olması gerekir',
  'Opening the preview': 'Önizleme açılıyor',
  'Select a layer to see how it is built.': 'Nasıl yapıldığını görmek için bir katman seç.',
  'Save as {format}': '{format} olarak kaydet',
  'Until {date}': '{date} tarihine kadar',
  'This preview is damaged.': 'Bu önizleme hasarlı.',
  'This preview has expired.': 'Bu önizlemenin süresi doldu.',
  'This preview isn’t available any more.': 'Bu önizleme artık yok.',
  'This preview can’t be opened right now.': 'Bu önizleme şu anda açılamıyor.',
  'Log in to share previews': 'Önizleme paylaşmak için giriş yap',
  "The preview couldn't be made: {reason}": 'Önizleme hazırlanamadı: {reason}',
  'No such preview': 'Böyle bir önizleme yok',
  "The preview viewer isn't part of this build": 'Önizleme görüntüleyicisi bu sürümde yok',
}
