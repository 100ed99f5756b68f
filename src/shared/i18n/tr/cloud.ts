import type { Catalogue } from '../runtime.ts'

/** Turkish for what the cloud says. */
export const cloud: Catalogue = {
  'Log in to share files': 'Dosya paylaşmak için giriş yap',
  'Log in to do this.': 'Bunu yapmak için giriş yap.',
  'Your session expired. Log in again.': 'Oturumunun süresi doldu. Yeniden giriş yap.',
  'You were logged out because you were inactive.': 'Etkin olmadığın için oturumun kapatıldı.',
  'Your account is suspended.': 'Hesabın askıya alındı.',
  "Couldn't reach the server. Check your connection and try again.":
    'Sunucuya ulaşılamadı. Bağlantını denetleyip yeniden dene.',
  'This link is not valid': 'Bu bağlantı geçerli değil',
  'This link has expired': 'Bu bağlantının süresi doldu',
  'This file is still being uploaded. Try again in a moment.':
    'Bu dosya hâlâ yükleniyor. Birazdan yeniden dene.',
  "You don't have access": 'Erişimin yok',
  'Not found': 'Bulunamadı',
  'That changed meanwhile': 'Bu arada değişti',
  'That is too large': 'Bu çok büyük',
  'The server said {status}': 'Sunucu {status} yanıtını verdi',
  'The server is busy. Try again in a moment.': 'Sunucu meşgul. Birazdan yeniden dene.',
  'Too many requests were sent. Try again in a moment.': 'Çok fazla istek gönderildi. Birazdan yeniden dene.',
  "You've reached the limit of {limit} files on the server. Delete or stop sharing a file to add another.":
    'Sunucudaki {limit} dosya sınırına ulaştın. Yenisini eklemek için bir dosyayı sil veya paylaşmayı bırak.',
  "You've used your {limit} of server storage. Delete files or previews you no longer need.":
    'Sunucudaki {limit} depolama alanını doldurdun. Artık gerekmeyen dosyaları veya önizlemeleri sil.',
  'The file owner’s {limit} of server storage are used up. Ask them to make room.':
    'Dosya sahibinin sunucudaki {limit} depolama alanı doldu. Yer açmasını iste.',
  'The file owner has reached the limit of {limit} files on the server. Ask them to make room.':
    'Dosya sahibi sunucudaki {limit} dosya sınırına ulaştı. Yer açmasını iste.',
  "You've reached today's limit of {limit} uploads. Try again tomorrow.":
    'Bugünkü {limit} yükleme sınırına ulaştın. Yarın yeniden dene.',
  'You can have at most {limit} developer previews. Unpublish one first.':
    'En fazla {limit} geliştirici önizlemen olabilir. Önce birini yayından kaldır.',
  'You can create at most {limit} organizations.': 'En fazla {limit} kuruluş oluşturabilirsin.',
  "You've reached today's limit of {limit} invitations. Try again tomorrow, or ask whoever runs the server to raise it.":
    'Bugünkü {limit} davet sınırına ulaştın. Yarın yeniden dene veya sunucuyu yönetenden sınırı yükseltmesini iste.',
  'You can invite {n} more person today. Nobody was invited yet.':
    'Bugün {n} kişi daha davet edebilirsin. Henüz kimse davet edilmedi.',
  'You can invite {n} more people today. Nobody was invited yet.':
    'Bugün {n} kişi daha davet edebilirsin. Henüz kimse davet edilmedi.',
  "You're commenting too fast. Wait a minute and try again.":
    'Çok hızlı yorum yapıyorsun. Bir dakika bekleyip yeniden dene.',
  "You've reached today's limit of {limit} API calls.": 'Bugünkü {limit} API çağrısı sınırına ulaştın.',
  'Too many new accounts were created today. Try again tomorrow.':
    'Bugün çok fazla yeni hesap oluşturuldu. Yarın yeniden dene.',
  'The server is out of storage. Try again later.':
    'Sunucunun depolama alanı doldu. Daha sonra yeniden dene.',
  'It belongs to another account on this computer. Log in with that account to open it.':
    'Bu bilgisayardaki başka bir hesaba ait. Açmak için o hesapla oturum aç.',
  "This file isn't shared with you, or the link is off":
    'Bu dosya seninle paylaşılmamış veya bağlantı kapalı',
  'This file is password protected': 'Bu dosya parola korumalı',
  'Incorrect password': 'Yanlış parola',
  "This file isn't shared": 'Bu dosya paylaşılmıyor',
  'This file is shared already': 'Bu dosya zaten paylaşılıyor',
  'This file is still being uploaded on another device.': 'Bu dosya hâlâ başka bir cihazda yükleniyor.',
  'This file arrived damaged. Try again.': 'Bu dosya hasarlı ulaştı. Yeniden dene.',
  'This image arrived damaged': 'Bu görsel hasarlı ulaştı',
  'The cache is at least 256 MB': 'Önbellek en az 256 MB olmalı',
  '“{name}” was taken out of the trash meanwhile.': '“{name}” bu arada çöp kutusundan çıkarıldı.',
  '“{name}” isn’t among your drafts any more.': '“{name}” artık taslaklarının arasında değil.',
  "“{name}” isn't available offline. Connect to the internet to open it.":
    '“{name}” çevrimdışıyken kullanılamaz. Açmak için internete bağlan.',
  "“{name}” didn't finish uploading. It will try again the next time it's opened.":
    '“{name}” dosyasının yüklemesi tamamlanmadı. Dosya bir sonraki açılışında yeniden denenecek.',
  'Upload canceled': 'Yükleme iptal edildi',
  "The upload goes on when you're connected again.": 'Yeniden bağlandığında yükleme sürer.',
  'Downloading images': 'Görseller indiriliyor',
  '{n} image is missing': '{n} görsel eksik',
  '{n} images are missing': '{n} görsel eksik',
  '{n} image couldn’t upload.': '{n} görsel yüklenemedi.',
  '{n} images couldn’t upload.': '{n} görsel yüklenemedi.',
  '{n} image is missing or damaged on this computer. Add it again.':
    '{n} görsel bu bilgisayarda eksik ya da bozuk. Yeniden ekle.',
  '{n} images are missing or damaged on this computer. Add them again.':
    '{n} görsel bu bilgisayarda eksik ya da bozuk. Yeniden ekle.',
  '{n} image couldn’t download.': '{n} görsel indirilemedi.',
  '{n} images couldn’t download.': '{n} görsel indirilemedi.',
  '{n} image couldn’t download. Check your connection.': '{n} görsel indirilemedi. Bağlantını denetle.',
  '{n} images couldn’t download. Check your connection.': '{n} görsel indirilemedi. Bağlantını denetle.',
  'It can’t go where you made it any more. It’s kept in your drafts.':
    'Oluşturduğun yere artık eklenemiyor. Taslaklarında duruyor.',
}
