import type { Catalogue } from '../runtime.ts'

/** Turkish for the settings window. */
export const settings: Catalogue = {
  Security: 'Güvenlik',
  Profile: 'Profil',
  'Log in to set the name and the picture that others see beside your work.':
    'Başkalarının çalışmalarının yanında gördüğü adı ve resmi ayarlamak için giriş yap.',
  'Couldn’t read that image': 'Bu görsel okunamadı',
  'Change photo': 'Fotoğrafı değiştir',
  'Change name': 'Adı değiştir',
  'Change email': 'E-postayı değiştir',
  'Not chosen': 'Seçilmedi',
  'Change role': 'Rolü değiştir',
  'View history': 'Görüntüleme geçmişi',
  'Delete account…': 'Hesabı sil…',
  'Settings…': 'Ayarlar…',
  'Your uploaded fonts': 'Yüklediğin yazı tipleri',
  'Upload fonts for your personal use. These fonts will be available across the files you view or edit.':
    'Kişisel kullanımın için yazı tipleri yükle. Bunları görüntülediğin ve düzenlediğin bütün dosyalarda kullanabilirsin.',
  'Remove {font}': '{font} yazı tipini kaldır',
  'Remove font?': 'Yazı tipi kaldırılsın mı?',
  '{file} holds {n} styles. They are removed together.':
    '{file} dosyasında {n} stil var. Hepsi birlikte kaldırılır.',
  'What kind of work do you do?': 'Ne tür bir iş yapıyorsun?',
  'On — see who viewed your files and let others see your views':
    'Açık: dosyalarını kimin görüntülediğini gör, başkaları da senin görüntülemelerini görsün',
  'Off — don’t show when you view files, and don’t see others’ views':
    'Kapalı: görüntülemelerini gösterme, başkalarınınkini de görme',
  'Managed by Google. You log in with your Google account, so your email can only be changed in your Google account. Log in with the other Google account to use another email.':
    'Google tarafından yönetiliyor. Google hesabınla giriş yaptığın için e-postan yalnızca Google hesabında değiştirilebilir. Başka bir e-posta kullanmak için öteki Google hesabıyla giriş yap.',
  "This is a development account; its email can't be changed.":
    'Bu bir geliştirme hesabı; e-postası değiştirilemez.',
  'You log in with this address, so it can’t be changed here.':
    'Bu adresle giriş yapıyorsun, bu yüzden burada değiştirilemez.',
  'Delete account': 'Hesabı sil',
  'Deleting your account is permanent and can’t be undone. You won’t be able to log in with it again.':
    'Hesabını silmek kalıcıdır ve geri alınamaz. Bu hesapla bir daha giriş yapamazsın.',
  'Files you shared stop being shared, and you’re removed from files others shared with you. Your comments and developer previews are deleted. The files on this computer stay yours.':
    'Paylaştığın dosyaların paylaşımı sona erer, seninle paylaşılan dosyalardan çıkarılırsın. Yorumların ve geliştirici önizlemelerin silinir. Bu bilgisayardaki dosyalar sende kalır.',
  'Type {email} to confirm': 'Onaylamak için {email} yaz',
  'role|Design': 'Tasarım',
  'role|Development': 'Yazılım geliştirme',
  'role|Product management': 'Ürün yönetimi',
  'role|User research': 'Kullanıcı araştırması',
  'role|Marketing': 'Pazarlama',
  'role|Data analytics': 'Veri analitiği',
  'role|Education': 'Eğitim',
  'role|Student': 'Öğrenci',
  'role|Other': 'Diğer',
  'Couldn’t clear the cache': 'Önbellek temizlenemedi',
  'Cache cleared. Open files and files with changes not uploaded yet were kept.':
    'Önbellek temizlendi. Açık dosyalar ve değişiklikleri henüz yüklenmemiş dosyalar tutuldu.',
  'Cache cleared': 'Önbellek temizlendi',
  'Offline cache': 'Çevrimdışı önbellek',
  'Files you open are kept on this computer, so they open quickly and work offline. When the cache is full, the files you opened longest ago are removed from this computer. They stay in your drafts.':
    'Açtığın dosyalar hızlı açılsın ve çevrimdışı çalışsın diye bu bilgisayarda tutulur. Önbellek dolunca en uzun süredir açmadığın dosyalar bu bilgisayardan kaldırılır. Taslaklarında kalmaya devam ederler.',
  'Cache size': 'Önbellek boyutu',
  'Up to {size}': 'En çok {size}',
  'Couldn’t change the cache size': 'Önbellek boyutu değiştirilemedi',
  'Clear cache': 'Önbelleği temizle',
  '{size} used by {n} file': '{n} dosya {size} kullanıyor',
  '{size} used by {n} files': '{n} dosya {size} kullanıyor',
  'Managed by Google. You log in with your Google account, so its password is changed there.':
    'Google tarafından yönetiliyor. Google hesabınla giriş yaptığın için parolası orada değiştirilir.',
  'A development account has no password.': 'Geliştirme hesabının parolası yoktur.',
  'Managed by your organization. You log in through its own sign-in page.':
    'Kuruluşun tarafından yönetiliyor. Kuruluşun kendi giriş sayfasından giriş yapıyorsun.',
  'The page sends you an email with a link to choose a new password.':
    'Açılan sayfa, yeni bir parola seçmen için sana bağlantılı bir e-posta gönderir.',
  'Change password': 'Parolayı değiştir',
  'QR code for your authenticator app': 'Kimlik doğrulama uygulaman için QR kodu',
  'Keep these codes somewhere safe. If you lose your device, each code logs you in once. They won’t be shown again.':
    'Bu kodları güvenli bir yerde sakla. Cihazını kaybedersen her kod bir kez giriş yapmanı sağlar. Bir daha gösterilmezler.',
  Sessions: 'Oturumlar',
  'Log in to see where your account is logged in.':
    'Hesabının nerelerde açık olduğunu görmek için giriş yap.',
  'Personal access tokens': 'Kişisel erişim belirteçleri',
  'Log in to generate personal access tokens.': 'Kişisel erişim belirteci oluşturmak için giriş yap.',
  'Unknown device': 'Bilinmeyen cihaz',
  'Active {time}': 'Son etkinlik: {time}',
  'This session': 'Bu oturum',
  'Log out {device}': '{device} oturumunu kapat',
  "Personal access tokens allow you to access your own data via the API. Do not give out your personal access tokens to anybody who you don't want to access your files.":
    'Kişisel erişim belirteçleri, kendi verilerine API ile erişmeni sağlar. Dosyalarına erişmesini istemediğin kimseye belirteçlerini verme.',
  'Never used': 'Hiç kullanılmadı',
  'Last used {time}': 'Son kullanım: {time}',
  'Revoke access': 'Erişimi kaldır',
  'What is it for?': 'Ne için kullanılacak?',
  'Read files': 'Dosyaları okuma',
  'Read variables': 'Değişkenleri okuma',
  'Change variables': 'Değişkenleri değiştirme',
  'Read teams and projects': 'Ekipleri ve projeleri okuma',
  'Keep it somewhere safe. It won’t be shown again.': 'Güvenli bir yerde sakla. Bir daha gösterilmez.',
  'Two-factor authentication is on.': 'İki adımlı doğrulama açık.',
  '{n} recovery code left': '{n} kurtarma kodu kaldı',
  '{n} recovery codes left': '{n} kurtarma kodu kaldı',
  'Regenerate recovery codes': 'Kurtarma kodlarını yenile',
  'Turn off two-factor authentication': 'İki adımlı doğrulamayı kapat',
  'Enable two-factor authentication': 'İki adımlı doğrulamayı aç',
  'Save your recovery codes': 'Kurtarma kodlarını kaydet',
  'Scan this QR code with an authenticator app, such as Google Authenticator or 1Password.':
    'Bu QR kodunu Google Authenticator veya 1Password gibi bir kimlik doğrulama uygulamasıyla tara.',
  'Can’t scan the code? Enter this key in the app instead:':
    'Kodu tarayamıyor musun? Uygulamaya bu anahtarı gir:',
  'Enter the 6-digit code from your authenticator app': 'Kimlik doğrulama uygulamandaki 6 haneli kodu gir',
  '6-digit code': '6 haneli kod',
  'Two-factor authentication is off': 'İki adımlı doğrulama kapatıldı',
  'Your new recovery codes': 'Yeni kurtarma kodların',
  'Turn off two-factor authentication?': 'İki adımlı doğrulama kapatılsın mı?',
  Regenerate: 'Yenile',
  'Logging in will no longer ask for a code from your authenticator app.':
    'Giriş yaparken artık kimlik doğrulama uygulamandan kod istenmez.',
  'Your current recovery codes will stop working.': 'Şu anki kurtarma kodların geçersiz olur.',
  'Enter the 6-digit code from your authenticator app, or one of your recovery codes':
    'Kimlik doğrulama uygulamandaki 6 haneli kodu veya kurtarma kodlarından birini gir',
  'less than a minute': 'bir dakikadan az',
  '{n} month': '{n} ay',
  '{n} months': '{n} ay',
  '{n} year': '{n} yıl',
  '{n} years': '{n} yıl',
  "That code didn't work. Try again.": 'Bu kod işe yaramadı. Yeniden dene.',
  'Too many tries. Try again in 10 minutes.': 'Çok fazla deneme yapıldı. 10 dakika sonra yeniden dene.',
  'This setup expired. Close this and start again.': 'Bu kurulumun süresi doldu. Kapatıp yeniden başla.',
}
