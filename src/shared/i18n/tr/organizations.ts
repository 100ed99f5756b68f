import type { Catalogue } from '../runtime.ts'

/** Turkish for organisations, their teams and folders. */
export const organizations: Catalogue = {
  // spaces
  'Create organization…': 'Kuruluş oluştur…',
  'Create organization': 'Kuruluş oluştur',
  'Organization name': 'Kuruluş adı',
  'Import shared files': 'Paylaşılan dosyaları içe aktar',
  'Files you’ve shared move into a team of the new organization, and the people you shared them with join it as guests.':
    'Paylaştığın dosyalar yeni kuruluşun bir ekibine taşınır, paylaştığın kişiler de konuk olarak katılır.',
  'Rename organization…': 'Kuruluşu yeniden adlandır…',
  'Rename organization': 'Kuruluşu yeniden adlandır',
  'Leave organization…': 'Kuruluştan ayrıl…',
  'Leave organization': 'Kuruluştan ayrıl',
  'Delete organization…': 'Kuruluşu sil…',
  'Delete organization': 'Kuruluşu sil',
  'Leave {name}?': '{name} içinden ayrılmak istiyor musun?',
  'You left {name}': '{name} içinden ayrıldın',
  'You lose access to its teams and files. An admin can invite you again.':
    'Ekiplerine ve dosyalarına erişimini kaybedersin. Bir yönetici seni yeniden davet edebilir.',
  'Everyone in {name} loses access right away, and its teams, folders, libraries, fonts and activity log are deleted for good. Files go back to their owners as drafts, with their links closed. You can’t undo this.':
    '{name} içindeki herkes erişimini hemen kaybeder; ekipleri, klasörleri, kitaplıkları, yazı tipleri ve etkinlik günlüğü kalıcı olarak silinir. Dosyalar, bağlantıları kapalı taslaklar olarak sahiplerine döner. Bu geri alınamaz.',
  'Type “{name}” to confirm': 'Onaylamak için “{name}” yaz',

  // teams
  'Your teams': 'Ekiplerin',
  'New team': 'Yeni ekip',
  'Create team': 'Ekip oluştur',
  'A team shares folders and files with its people.':
    'Bir ekip klasörleri ve dosyaları kendi üyeleriyle paylaşır.',
  'Team menu': 'Ekip menüsü',
  'Everyone at {org} can edit': '{org} içindeki herkes düzenleyebilir',
  'Everyone at {org} can view': '{org} içindeki herkes görüntüleyebilir',
  'Only invited people': 'Yalnızca davet edilenler',
  'Only invited people, hidden from others': 'Yalnızca davet edilenler, başkalarından gizli',
  'Rename…': 'Yeniden adlandır…',
  'Change icon…': 'Simgeyi değiştir…',
  'Change icon': 'Simgeyi değiştir',
  'Transfer ownership…': 'Sahipliği devret…',
  'Ownership transferred': 'Sahiplik devredildi',
  'Leave team…': 'Ekipten ayrıl…',
  'Leave team': 'Ekipten ayrıl',
  'Delete team…': 'Ekibi sil…',
  'Delete team': 'Ekibi sil',
  'You lose access to its folders unless everyone in {org} has it.':
    '{org} içindeki herkese açık değilse klasörlerine erişimini kaybedersin.',
  'Its folders and files are out of reach for everyone until an admin restores the team.':
    'Bir yönetici ekibi geri yükleyene kadar klasörlerine ve dosyalarına kimse erişemez.',
  'Join team': 'Ekibe katıl',
  'Ask to join': 'Katılma isteği gönder',
  'Asked to join {name}': '{name} ekibine katılma isteği gönderildi',
  'Make someone else the owner of {team}. You’ll stay on the team as a team admin. You can’t undo this.':
    '{team} ekibinin sahipliğini başkasına ver. Ekipte yönetici olarak kalırsın. Bunu geri alamazsın.',
  'Invite someone to the team first.': 'Önce ekibe birini davet et.',
  'New owner': 'Yeni sahip',

  // people
  Permission: 'İzin',
  '1 member': '1 üye',
  admin: 'yönetici',
  'member|Remove': 'Çıkar',
  '{name}’s permission': '{name}: izin',
  Member: 'Üye',
  'Requests to join': 'Katılma istekleri',
  'Everyone in {parent} has access to {folder}.': '{parent} içindeki herkes {folder} klasörüne erişebilir.',
  'Only invited people have access to {folder}.': '{folder} klasörüne yalnızca davet edilenler erişebilir.',
  'Same as {parent}': '{parent} ile aynı',
  'rights|Access': 'Erişim',
  'from team': 'ekipten',

  // files and folders
  'Move to…': 'Taşı…',
  'Moved {n} files to {place}': '{n} dosya {place} yerine taşındı',
  'Couldn’t move “{name}”: {error}': '“{name}” taşınamadı: {error}',
  'File moved to trash': 'Dosya çöp kutusuna taşındı',
  'Folder moved to trash': 'Klasör çöp kutusuna taşındı',
  'File restored': 'Dosya geri yüklendi',
  'Folder restored': 'Klasör geri yüklendi',
  'File duplicated': 'Dosya çoğaltıldı',
  'Duplicating…': 'Çoğaltılıyor…',
  'Duplicated to Drafts: {error}': 'Taslaklara çoğaltıldı: {error}',
  'Rename file': 'Dosyayı yeniden adlandır',
  'Rename folder': 'Klasörü yeniden adlandır',
  'Only my files': 'Yalnızca dosyalarım',
  'No files yet': 'Henüz dosya yok',
  'Files of your teams show up here.': 'Ekiplerinin dosyaları burada görünür.',
  'Only you see your drafts, until you move them into a folder.':
    'Taslaklarını bir klasöre taşıyana kadar yalnızca sen görürsün.',
  'Couldn’t load this page': 'Bu sayfa yüklenemedi',

  // a team's settings
  'Team settings…': 'Ekip ayarları…',
  About: 'Hakkında',
  'No description': 'Açıklama yok',
  'Change about': 'Açıklamayı değiştir',
  'Add a description': 'Açıklama ekle',
  'View team’s libraries': 'Ekibin kitaplıklarını görüntüle',
  'View team’s fonts': 'Ekibin yazı tiplerini görüntüle',

  // libraries and plugins of the organisation
  'Library analytics': 'Kitaplık analizleri',
  'Couldn’t load library analytics': 'Kitaplık analizleri yüklenemedi',
  'Total teams': 'Toplam ekip',
  'Teams with libraries': 'Kitaplığı olan ekipler',
  'Total libraries': 'Toplam kitaplık',
  'Total components': 'Toplam bileşen',
  'Total styles': 'Toplam stil',
  'No libraries match “{text}”.': '“{text}” ile eşleşen kitaplık yok.',
  'No libraries have been published in this organization yet.': 'Bu kuruluşta henüz kitaplık yayımlanmadı.',
  '# of components': 'Bileşen sayısı',
  '# of styles': 'Stil sayısı',
  'Plugins that people publish to this organization, and those that its admins approve, show up here.':
    'Bu kuruluşta yayımlanan ve yöneticilerin onayladığı eklentiler burada görünür.',
  'Not known without a connection': 'Bağlantı olmadan bilinmiyor',

  // icons
  'Icon changed': 'Simge değiştirildi',
  'Icon removed': 'Simge kaldırıldı',
  'Remove icon': 'Simgeyi kaldır',
  'Upload image…': 'Görsel yükle…',
  'A PNG, JPEG, WebP or GIF image, cropped to a square. One at least 500 × 500 pixels looks sharpest.':
    'Kare olarak kırpılan bir PNG, JPEG, WebP veya GIF görseli. En az 500 × 500 piksel en net görünür.',
  'Couldn’t read that image. Use a PNG, JPEG, WebP or GIF file.':
    'Bu görsel okunamadı. PNG, JPEG, WebP veya GIF dosyası kullan.',
  'The image is larger than 1 MB': 'Görsel 1 MB’tan büyük',
  'Only PNG, JPEG, WebP and GIF images can be used as an icon':
    'Simge olarak yalnızca PNG, JPEG, WebP ve GIF görselleri kullanılabilir',

  // seats
  'Ask to upgrade': 'Yükseltme iste',
  'You have a {seat} seat in {org}: you can look at files and comment.':
    '{org} içinde {seat} lisansın var: dosyalara bakabilir ve yorum yapabilirsin.',
  'You have a {seat} seat in {org}. Ask an admin for a seat that can edit.':
    '{org} içinde {seat} lisansın var. Bir yöneticiden düzenleyebilen bir lisans iste.',
  'Design, prototype and everything else': 'Tasarım, prototip ve diğer her şey',
  'Inspect designs and get code': 'Tasarımları incele ve kod al',
  'Comment and work in Social files': 'Yorum yap ve sosyal dosyalarda çalış',
  'View and comment': 'Görüntüle ve yorum yap',
  Note: 'Not',
  'Add a note (optional)': 'Not ekle (isteğe bağlı)',
  'Send request': 'İsteği gönder',
  'Request sent': 'İstek gönderildi',
  'Your seat can’t edit design files. Ask to upgrade.':
    'Lisansın tasarım dosyalarını düzenleyemez. Yükseltme iste.',

  // refusals
  'Only admins can do this in this organization.': 'Bu kuruluşta bunu yalnızca yöneticiler yapabilir.',
  'Guests can’t be invited to this organization.': 'Bu kuruluşa konuk davet edilemez.',
  'Only admins can do this.': 'Bunu yalnızca yöneticiler yapabilir.',
  'You don’t have access to this folder.': 'Bu klasöre erişimin yok.',
  'You’re offline. Try again when you’re back online.':
    'Çevrimdışısın. Yeniden çevrimiçi olduğunda tekrar dene.',
  'That name is taken.': 'Bu ad kullanılıyor.',
  'You don’t have permission to do this.': 'Bunu yapma iznin yok.',
  'This file is in an organization already': 'Bu dosya zaten bir kuruluşta',
  "The moved file isn't in the folder": 'Taşınan dosya klasörde değil',
  'The server gave an answer that this version doesn’t understand':
    'Sunucu, bu sürümün anlamadığı bir yanıt verdi',
  'Log in to see your organizations': 'Kuruluşlarını görmek için oturum aç',
  'Log in to manage your organization': 'Kuruluşunu yönetmek için oturum aç',
  'Log in to leave a team': 'Bir ekipten ayrılmak için oturum aç',
  'Log in to import into an organization': 'Bir kuruluşa aktarmak için oturum aç',
  'No such team': 'Böyle bir ekip yok',
  'That is too long': 'Bu çok uzun',
  'Enter an IP range like 203.0.113.0/24': '203.0.113.0/24 gibi bir IP aralığı gir',
  'Enter a domain like example.com': 'example.com gibi bir alan adı gir',
  'Choose the guests': 'Konukları seç',
  'Choose a date': 'Bir tarih seç',
  'Choose an identity provider': 'Bir kimlik sağlayıcısı seç',
  'Enter a title': 'Bir başlık gir',
  "Enter the policy's text": 'Politikanın metnini gir',
  'Choose who must agree': 'Kimlerin kabul etmesi gerektiğini seç',
  'Choose how often': 'Ne sıklıkta olacağını seç',

  // gates
  'This organization': 'Bu kuruluş',
  'Agree to {org}’s policies to go on.': 'Devam etmek için {org} politikalarını kabul et.',
  'Agree to {org}’s policies to open this file.': 'Bu dosyayı açmak için {org} politikalarını kabul et.',
  'Agree to your organization’s policies to open this file.':
    'Bu dosyayı açmak için kuruluşunun politikalarını kabul et.',
  'Opening the file…': 'Dosya açılıyor…',
  'This file’s organization isn’t known yet. Try again in a moment.':
    'Bu dosyanın kuruluşu henüz bilinmiyor. Birazdan tekrar dene.',
  'This file is locked: your organization’s key can’t be reached.':
    'Bu dosya kilitli: kuruluşunun anahtarına ulaşılamıyor.',
  'Your copy stays on this computer. It opens again once your organization’s key can be reached.':
    'Kopyan bu bilgisayarda kalır. Kuruluşunun anahtarına ulaşılınca yeniden açılır.',
  'You don’t have access to this file any more.': 'Artık bu dosyaya erişimin yok.',
  'Review policies': 'Politikaları incele',
  Agree: 'Kabul et',
  '{org} requires two-factor authentication for guests.': '{org}, konuklardan iki adımlı doğrulama istiyor.',
  'Turn it on in Settings › Security, then come back here.':
    'Ayarlar › Güvenlik bölümünde aç, sonra buraya dön.',
  'Set up two-factor authentication': 'İki adımlı doğrulamayı kur',
  '{org} only allows access from approved networks.': '{org} yalnızca onaylı ağlardan erişime izin veriyor.',
  'Switch to an approved network, or log in with another account.':
    'Onaylı bir ağa geç veya başka bir hesapla oturum aç.',
  'Your IP address: {ip}': 'IP adresin: {ip}',
  'Switch to your work account': 'İş hesabına geç',
  'Add people or user groups': 'Kişi veya kullanıcı grubu ekle',
  'People and user groups': 'Kişiler ve kullanıcı grupları',
  'Your guest access to {org} has ended.': '{org} konuk erişimin sona erdi.',
  'Whoever invited you can ask an admin to extend it.':
    'Seni davet eden, bir yöneticiden uzatmasını isteyebilir.',
  'Your guest access to {org} ends today.': '{org} konuk erişimin bugün bitiyor.',
  'Your guest access to {org} ends in 1 day.': '{org} konuk erişimin 1 gün içinde bitiyor.',
  'Your guest access to {org} ends in {n} days.': '{org} konuk erişimin {n} gün içinde bitiyor.',

  // fonts that people share
  '{name} fonts': '{name} yazı tipleri',
  'Couldn’t load the team’s fonts': 'Ekibin yazı tipleri yüklenemedi',
  'No fonts have been uploaded to {name} yet. Fonts uploaded here show up in the font picker for the team’s files.':
    '{name} ekibine henüz yazı tipi yüklenmedi. Buraya yüklenen yazı tipleri ekibin dosyalarındaki yazı tipi seçicide çıkar.',
  'Fonts to upload': 'Yüklenecek yazı tipleri',
  'No fonts to upload': 'Yüklenecek yazı tipi yok',
  'Couldn’t upload {files}: {error}': '{files} yüklenemedi: {error}',
  'Uploaded {n} font': '{n} yazı tipi yüklendi',
  'Uploaded {n} fonts': '{n} yazı tipi yüklendi',
  'No fonts uploaded': 'Hiçbir yazı tipi yüklenmedi',
  '{name} is already uploaded ({styles})': '{name} zaten yüklü ({styles})',
  '{name}: Skip or Replace': '{name}: Atla ya da Değiştir',
  'I have the necessary rights and licenses to use the font(s)':
    'Yazı tiplerini kullanmak için gereken hak ve lisanslara sahibim',
  'This file’s team or folder was deleted.': 'Bu dosyanın ekibi veya klasörü silindi.',
  'Ask the owner for access to open it again.': 'Yeniden açmak için sahibinden erişim iste.',
  'Whoever has the password of its link can still open it.':
    'Bağlantısının parolasını bilenler dosyayı hâlâ açabilir.',
  'It opens again once that is restored. Your copy stays on this computer.':
    'Geri yüklenince yeniden açılır. Kopyan bu bilgisayarda kalır.',
  'The file opens once it is on.': 'Açıldığında dosya da açılır.',
  'Your seat only lets you view this file.': 'Lisansın bu dosyayı yalnızca görüntülemene izin veriyor.',
  'Join {org}?': '{org} kuruluşuna katılmak ister misin?',
  '{name} invited you. You see the organization’s teams and files once you join.':
    '{name} seni davet etti. Katılınca kuruluşun ekiplerini ve dosyalarını görürsün.',
  'This invitation is for another address, or was taken back.':
    'Bu davet başka bir adres için ya da geri alındı.',
  'You’re no longer in this organization': 'Artık bu kuruluşta değilsin',
  'You’re no longer in {name}': 'Artık {name} kuruluşunda değilsin',
}
