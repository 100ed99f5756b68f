import type { Catalogue } from '../runtime.ts'

/** Turkish for the editor's own messages and menus. */
export const editor: Catalogue = {
  Canvas: 'Tuval',
  '{n} image was made smaller: {side} pixels a side is the most':
    '{n} görsel küçültüldü: bir kenar en çok {side} piksel olabilir',
  '{n} images were made smaller: {side} pixels a side is the most':
    '{n} görsel küçültüldü: bir kenar en çok {side} piksel olabilir',
  'Loading file': 'Dosya yükleniyor',
  'This file is open in another tab': 'Bu dosya başka bir sekmede açık',
  'It opens here as soon as you close it there.': 'Orada kapattığın anda burada açılır.',
  'The file could not be opened: {error}': 'Dosya açılamadı: {error}',
  'This file was recovered after an unexpected quit':
    'Bu dosya beklenmedik bir kapanmanın ardından kurtarıldı',
  'Part of this file was damaged. The rest was recovered':
    'Bu dosyanın bir bölümü hasar görmüştü. Geri kalanı kurtarıldı',
  'This file came back from a backup. What was newer is in its version history.':
    'Bu dosya bir yedekten geri geldi. Daha yeni olanlar sürüm geçmişinde.',
  'The document is damaged': 'Belge hasarlı',
  'Much of it may still be there. A copy gets all that can be read.':
    'Büyük bölümü hâlâ duruyor olabilir. Okunabilen her şey bir kopyaya aktarılır.',
  'Recover as a copy': 'Kopya olarak kurtar',
  'Nothing of it could be recovered': 'Ondan hiçbir şey kurtarılamadı',
  "Your latest changes aren't saved: {reason}": 'Son değişikliklerin kaydedilmedi: {reason}',
  'Something else is being changed. Try again.': 'Şu anda başka bir şey değiştiriliyor. Yeniden dene.',
  'Something went wrong. Try again.': 'Bir şeyler ters gitti. Yeniden dene.',
  'Copied as PNG': 'PNG olarak kopyalandı',
  'Copied as SVG': 'SVG olarak kopyalandı',
  'Copying code…': 'Kod kopyalanıyor…',
  "Couldn't copy": 'Kopyalanamadı',
  "Couldn't copy as PNG": 'PNG olarak kopyalanamadı',
  "Couldn't copy as SVG": 'SVG olarak kopyalanamadı',
  'Export completed': 'Dışa aktarma tamamlandı',
  'Copy to clipboard': 'Panoya kopyala',
  Retry: 'Yeniden dene',
  '{name} and another file can’t be read': '{name} ve başka bir dosya okunamıyor',
  '{name} and {n} other files can’t be read': '{name} ve diğer {n} dosya okunamıyor',
  'Videos can be up to 300 MB': 'Videolar en fazla 300 MB olabilir',
  "The video can't be read": 'Video okunamıyor',
  'The video has no picture': 'Videoda görüntü yok',

  'Memory usage': 'Bellek kullanımı',
  'Memory usage is high': 'Bellek kullanımı yüksek',
  'This file is still over its memory limit. Reduce its memory usage to leave recovery mode.':
    'Bu dosya hâlâ bellek sınırının üzerinde. Kurtarma modundan çıkmak için bellek kullanımını azalt.',
  'Almost out of memory': 'Bellek neredeyse doldu',
  'To avoid losing access to this file, reduce its memory usage.':
    'Bu dosyaya erişimini yitirmemek için bellek kullanımını azalt.',
  'Memory usage is low': 'Bellek kullanımı düşük',
  'This file uses less memory now. You can leave recovery mode.':
    'Bu dosya artık daha az bellek kullanıyor. Kurtarma modundan çıkabilirsin.',
  "You're good to go": 'Devam edebilirsin',
  'This file has enough memory now.': 'Bu dosyanın artık yeterince belleği var.',
  'Exit recovery mode': 'Kurtarma modundan çık',
  'Reload the file': 'Dosyayı yeniden yükle',
  Reload: 'Yeniden yükle',
  'Mirelo was updated. Reload this page to go on.':
    'Mirelo güncellendi. Devam etmek için bu sayfayı yeniden yükle.',
  'This file ran out of memory. Reload it to keep working; changes not saved yet may be lost.':
    'Bu dosyanın belleği doldu. Çalışmayı sürdürmek için yeniden yükle; henüz kaydedilmemiş değişiklikler yitebilir.',
  'Out of memory': 'Bellek doldu',
  'This file ran out of memory. Open it in recovery mode, with more memory, to reduce its memory usage.':
    'Bu dosyanın belleği doldu. Bellek kullanımını azaltmak için dosyayı daha çok bellekle, kurtarma modunda aç.',
  'Open in recovery mode': 'Kurtarma modunda aç',
  "We can't open that file": 'Bu dosyayı açamıyoruz',
  "We're having trouble with WebGL on this device. If this problem persists, restart the app.":
    'Bu cihazda WebGL ile sorun yaşıyoruz. Sorun sürerse uygulamayı yeniden başlat.',
  'Got it': 'Anladım',
  "Hardware acceleration is turned off. Turn it on in your browser's settings for the best performance.":
    'Donanım hızlandırma kapalı. En iyi başarım için tarayıcının ayarlarından aç.',

  'Missing fonts': 'Eksik yazı tipleri',
  'Texts in these fonts keep their look until you edit them. Install a font, or choose another one.':
    'Bu yazı tiplerindeki metinler, sen düzenleyene dek görünümünü korur. Yazı tipini yükle ya da başka birini seç.',
  Keep: 'Koru',
  'Replace {font}': '{font} yerine',
  'Replace fonts': 'Yazı tiplerini değiştir',

  Fonts: 'Yazı tipleri',
  Upload: 'Yükle',
  'Upload font': 'Yazı tipi yükle',
  'Upload fonts': 'Yazı tipleri yükle',
  "You're offline": 'Çevrimdışısın',
  'The server answered {status}': 'Sunucu {status} yanıtını verdi',
  'Only .TTF and .OTF files can be uploaded': 'Yalnızca .TTF ve .OTF dosyaları yüklenebilir',
  'The file is larger than 50 MB': "Dosya 50 MB'tan büyük",
  "The file can't be read": 'Dosya okunamıyor',
  "Font collections (.TTC) can't be uploaded": 'Yazı tipi koleksiyonları (.TTC) yüklenemez',
  'Not a font file': 'Yazı tipi dosyası değil',
  'No font in it': 'İçinde yazı tipi yok',
  'The file was picked too long ago. Pick it again.': 'Dosya çok uzun süre önce seçildi. Yeniden seç.',
  'The file changed since it was picked. Pick it again.': 'Dosya seçildikten sonra değişti. Yeniden seç.',
  'A font with this name was uploaded meanwhile. Upload it again to choose.':
    'Bu arada aynı adlı bir yazı tipi yüklendi. Seçim yapmak için yeniden yükle.',
  'Nothing on the clipboard can be pasted here': 'Panodaki hiçbir şey buraya yapıştırılamıyor',
}
