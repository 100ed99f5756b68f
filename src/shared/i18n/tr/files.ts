import type { Catalogue } from '../runtime.ts'

/** Turkish for the file browser. */
export const files: Catalogue = {
  // places
  'All folders': 'Tüm klasörler',
  Starred: 'Yıldızlılar',
  Trash: 'Çöp kutusu',
  Folder: 'Klasör',
  'Results for “{text}”': '“{text}” için sonuçlar',
  Shared: 'Paylaşılanlar',
  Brands: 'Markalar',
  'All projects': 'Tüm projeler',
  'All teams': 'Tüm ekipler',
  Team: 'Ekip',
  Resources: 'Kaynaklar',
  Admin: 'Yönetim',
  Places: 'Yerler',
  Back: 'Geri',
  Forward: 'İleri',
  'Search files and folders': 'Dosya ve klasör ara',

  // lists
  'Files and folders': 'Dosyalar ve klasörler',
  Place: 'Yer',
  'Original place': 'Önceki yeri',
  Created: 'Oluşturma',
  Deleted: 'Silinme',
  'Last viewed': 'Son görüntüleme',
  'Viewed {time}': 'Görüntülendi: {time}',
  'Created {time}': 'Oluşturuldu: {time}',
  'Deleted {time}': 'Silindi: {time}',
  Empty: 'Boş',
  '1 file': '1 dosya',
  '1 folder': '1 klasör',
  '{n} folders': '{n} klasör',
  '1 item': '1 öğe',
  '{n} items': '{n} öğe',
  'Sort and filter': 'Sırala ve süz',
  'Sort by': 'Sırala',
  'Date created': 'Oluşturma tarihi',
  'Date deleted': 'Silinme tarihi',
  'A to Z': 'A’dan Z’ye',
  'Z to A': 'Z’den A’ya',
  'Newest first': 'Önce en yeni',
  'Oldest first': 'Önce en eski',
  Everything: 'Her şey',
  'Design files': 'Tasarım dosyaları',
  'Social files': 'Sosyal medya dosyaları',
  Grid: 'Izgara',
  List: 'Liste',

  // empty places
  'This folder is in trash or was deleted': 'Bu klasör çöp kutusunda ya da silinmiş',
  'Go to All folders': 'Tüm klasörlere git',
  'Couldn’t load files': 'Dosyalar yüklenemedi',
  'Try again': 'Yeniden dene',
  'Your files aren’t answering right now.': 'Dosyaların şu anda yanıt vermiyor.',
  "The store isn't connected": 'Dosyalarına şu anda ulaşılamıyor',
  'Nothing shared with you yet': 'Henüz seninle paylaşılan bir şey yok',
  'Files that others invite you to show up here, and those you opened by a link.':
    'Başkalarının seni davet ettiği ve bağlantıyla açtığın dosyalar burada görünür.',
  'Nothing of this kind here': 'Burada bu türden bir şey yok',
  'Show everything': 'Her şeyi göster',
  'No recent files': 'Son kullanılan dosya yok',
  'Files you open will show up here.': 'Açtığın dosyalar burada görünür.',
  'No files in drafts': 'Taslaklarda dosya yok',
  'Design files you create show up here.': 'Oluşturduğun tasarım dosyaları burada görünür.',
  'Design files you create show up here until you move them into a folder.':
    'Oluşturduğun tasarım dosyaları, bir klasöre taşıyana kadar burada görünür.',
  'No folders yet': 'Henüz klasör yok',
  'Use folders to keep related files together.': 'İlgili dosyaları bir arada tutmak için klasör kullan.',
  'This folder is empty': 'Bu klasör boş',
  'Create a design file here, or drag files in.':
    'Burada bir tasarım dosyası oluştur ya da dosyaları sürükle.',
  'Nothing starred yet': 'Henüz yıldızlı bir şey yok',
  'Star files and folders to find them quickly.': 'Dosya ve klasörleri yıldızla, çabucak bul.',
  'Trash is empty': 'Çöp kutusu boş',
  'Files and folders you delete show up here. Restore them or delete them forever.':
    'Sildiğin dosya ve klasörler burada görünür. Onları geri yükle ya da kalıcı olarak sil.',
  'No results': 'Sonuç yok',
  'Nothing matches “{text}”.': '“{text}” ile eşleşen bir şey yok.',

  // commands
  'Open in new tab': 'Yeni sekmede aç',
  'Copy link': 'Bağlantıyı kopyala',
  'Add to starred': 'Yıldızlılara ekle',
  'Remove from starred': 'Yıldızlılardan kaldır',
  'Convert to Social file…': 'Sosyal medya dosyasına dönüştür…',
  'Move to folder…': 'Klasöre taşı…',
  'Remove from recents': 'Son kullanılanlardan kaldır',
  'File settings…': 'Dosya ayarları…',
  'Change color': 'Rengi değiştir',
  Restore: 'Geri yükle',
  'Delete forever': 'Kalıcı olarak sil',
  'Empty trash…': 'Çöp kutusunu boşalt…',
  'Empty trash': 'Çöp kutusunu boşalt',
  'Link copied to clipboard': 'Bağlantı panoya kopyalandı',
  'Couldn’t copy the link': 'Bağlantı kopyalanamadı',
  'Restore this file to open it': 'Açmak için bu dosyayı geri yükle',
  'Restore this folder to open it': 'Açmak için bu klasörü geri yükle',
  'Up to {n} files can be opened at once.': 'Aynı anda en çok {n} dosya açılabilir.',
  'Couldn’t open the shared file: {error}': 'Paylaşılan dosya açılamadı: {error}',
  '“{name}” is open: choose File › Convert to Social file… in its tab':
    '“{name}” açık: sekmesinde Dosya › Sosyal medya dosyasına dönüştür… komutunu seç',
  'Moved to Trash': 'Çöp kutusuna taşındı',
  '{n} items moved to Trash': '{n} öğe çöp kutusuna taşındı',
  'Moved to {place}': 'Yeni yeri: {place}',

  // dialogs
  'Folder name': 'Klasör adı',
  'Create folder': 'Klasör oluştur',
  'Move {name}': 'Taşı: {name}',
  'Search folders': 'Klasör ara',
  Destinations: 'Hedefler',
  'Current place': 'Şu anki yeri',
  'Delete {name} forever?': '{name} kalıcı olarak silinsin mi?',
  'This can’t be undone. Folders take everything inside with them.':
    'Bu geri alınamaz. Klasörler içindekilerle birlikte silinir.',
  'Empty trash?': 'Çöp kutusu boşaltılsın mı?',
  'Everything in trash is deleted forever. This can’t be undone.':
    'Çöp kutusundaki her şey kalıcı olarak silinir. Bu geri alınamaz.',
  'Rename team': 'Ekibi yeniden adlandır',
  'Team name': 'Ekip adı',

  // branches
  'Main file': 'Ana dosya',
  Branches: 'Dallar',
  'Create branch…': 'Dal oluştur…',
  'See all branches': 'Tüm dalları gör',

  // account
  Workspace: 'Çalışma alanı',
  Notifications: 'Bildirimler',
  'Notifications, {n} unread': 'Bildirimler, {n} okunmamış',
  'Notification settings': 'Bildirim ayarları',
  Developer: 'Geliştirici',
  'Every component and control as the app uses it': 'Uygulamanın kullandığı haliyle her bileşen ve denetim',
  'You were logged out because you were inactive.': 'Etkin olmadığın için oturumun kapatıldı.',
  'You were logged out when Mirelo quit: your system has no key store to keep you logged in.':
    'Mirelo kapanınca oturumun kapatıldı: sisteminde oturumunu saklayacak bir anahtar deposu yok.',
  'You’ll be logged out when you quit: your system has no key store to keep you logged in.':
    'Çıktığında oturumun kapatılacak: sisteminde oturumunu saklayacak bir anahtar deposu yok.',
  'Your session ended. Log in again to go on.': 'Oturumun sona erdi. Devam etmek için yeniden giriş yap.',

  // imports
  'Import .fig files': '.fig dosyalarını içe aktar',
  'Imported “{name}”': '“{name}” içe aktarıldı',
  'Imported {n} files': '{n} dosya içe aktarıldı',
  'Importing .fig files needs the desktop app':
    '.fig dosyalarını içe aktarmak için masaüstü uygulaması gerekir',
  'Only .fig files can be imported': 'Yalnızca .fig dosyaları içe aktarılabilir',
  'Couldn’t import “{name}”: {error}': '“{name}” içe aktarılamadı: {error}',
}
