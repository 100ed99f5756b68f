import type { Catalogue } from '../../src/shared/i18n/index.ts'

/** Turkish translations of the service's pages and emails */
export const turkish: Catalogue = {
  'To join, log in with this email address, or create an account with it.':
    'Katılmak için bu e-posta adresiyle giriş yap veya hesap oluştur.',
  'Join {organization}': '{organization} kuruluşuna katıl',
  'Log in, and you can begin.': 'Giriş yap ve başla.',
  'Then accept the invitation under the bell.': 'Sonra zilin altındaki daveti kabul et.',
  'Log in to Mirelo': "Mirelo'ya giriş yap",
  'Log in': 'Giriş yap',
  'Create your account': 'Hesabını oluştur',
  'Create account': 'Hesap oluştur',
  'Create an account': 'Hesap oluştur',
  'I have an account': 'Hesabım var',
  Cancel: 'İptal',
  Name: 'Ad',
  Email: 'E-posta',
  Password: 'Parola',
  'At least 8 characters': 'En az 8 karakter',
  'Set-up code (only to run this service)': 'Kurulum kodu (yalnızca bu hizmeti yönetmek için)',
  'Email or password isn’t right.': 'E-posta veya parola doğru değil.',
  'Only people who were invited can sign up here. Ask whoever runs the service.':
    'Buraya yalnızca davet edilenler kaydolabilir. Hizmeti yönetene sor.',
  'That account couldn’t be made. If the address has one already, log in.':
    'Bu hesap oluşturulamadı. Adresin zaten bir hesabı varsa giriş yap.',
  'The set-up code isn’t right.': 'Kurulum kodu doğru değil.',
  'That didn’t work': 'Bu olmadı',
  'Too many tries. Wait a while.': 'Çok fazla deneme. Biraz bekle.',
  'Too many requests. Wait a moment.': 'Çok fazla istek. Biraz bekle.',
  'This sign-in link isn’t complete. Start again from Mirelo.':
    "Bu giriş bağlantısı eksik. Mirelo'dan yeniden başla.",
  'The server has no room left. Your changes stay on your computer.':
    'Sunucuda yer kalmadı. Değişikliklerin bilgisayarında duruyor.',
  'Cloud service': 'Bulut hizmeti',
  'Mirelo’s cloud service': 'Mirelo bulut hizmeti',
  'It works. To log in or create an account, connect Mirelo to {server}.':
    "Çalışıyor. Giriş yapmak veya hesap oluşturmak için Mirelo'yu {server} adresine bağla.",
  'Something went wrong here. Try again.': 'Burada bir şeyler ters gitti. Yeniden dene.',
  '{name} shared “{file}” with you': '{name} seninle “{file}” dosyasını paylaştı',
  '{name} shared the file “{file}” with you in Mirelo.':
    "{name} Mirelo'da seninle “{file}” dosyasını paylaştı.",
  'To open it, connect Mirelo to {server} and create an account with this email address.':
    "Açmak için Mirelo'yu {server} adresine bağla ve bu e-posta adresiyle hesap oluştur.",
  'To open it, log in with this email address, or create an account with it.':
    'Açmak için bu e-posta adresiyle giriş yap veya hesap oluştur.',
  'Open in Mirelo': "Mirelo'da aç",
  'This preview has expired': 'Bu önizlemenin süresi doldu',
  'Previews open where this service has Mirelo for browsers.':
    'Önizlemeler, bu hizmette tarayıcılar için Mirelo bulunduğunda açılır.',
  '{n} new notifications': '{n} yeni bildirim',
  'In its settings you choose what Mirelo writes to you about.':
    "Mirelo'nun sana ne hakkında yazacağını ayarlarından seçersin.",
  'Forgot your password?': 'Parolanı mı unuttun?',
  'Continue with {provider}': '{provider} ile devam et',
  or: 'veya',
  'Continue with single sign-on': 'Tek oturum açma ile devam et',
  'Single sign-on': 'Tek oturum açma',
  'Log in with the account that your organization gives you.': 'Kuruluşunun sana verdiği hesapla giriş yap.',
  'Work email': 'İş e-postası',
  Continue: 'Devam et',
  'Log in another way': 'Başka bir yolla giriş yap',
  'This address has no single sign-on here. Log in another way.':
    'Bu adres için burada tek oturum açma yok. Başka bir yolla giriş yap.',
  'This single sign-on isn’t set up any more': 'Bu tek oturum açma artık kurulu değil',
  '{org} logs you in. Mirelo on your computer goes on from here.':
    '{org} girişini yapar. Buradan sonrasını bilgisayarındaki Mirelo sürdürür.',
  'The identity provider told no email address.': 'Kimlik sağlayıcısı e-posta adresi bildirmedi.',
  '{domain} isn’t a verified domain of {org}. An admin can add it in the console.':
    '{domain}, {org} kuruluşunun doğrulanmış bir alan adı değil. Bir yönetici onu konsolda ekleyebilir.',
  'People at {domain} log in through another identity provider of {org}.':
    '{domain} adresindekiler {org} kuruluşunun başka bir kimlik sağlayıcısıyla giriş yapar.',
  'Back to Mirelo': "Mirelo'ya dön",
  'SAML SSO works': 'SAML SSO çalışıyor',
  'You’d be logged in as {email}. Go back to the admin console.':
    '{email} olarak giriş yapmış olurdun. Yönetici konsoluna dön.',
  'The test didn’t work': 'Deneme başarısız oldu',
  'Mirelo refused the identity provider’s answer: {reason}':
    'Mirelo kimlik sağlayıcısının yanıtını kabul etmedi: {reason}',
  'Enter your code': 'Kodunu gir',
  'It’s in your authenticator app. Without your device, use one of your recovery codes.':
    'Kod, kimlik doğrulama uygulamanda. Cihazın yanında değilse kurtarma kodlarından birini kullan.',
  Code: 'Kod',
  'That code didn’t work. Try again.': 'Bu kod işe yaramadı. Yeniden dene.',
  'This sign-in is out of date. Start again from Mirelo.':
    "Bu girişin süresi doldu. Mirelo'dan yeniden başla.",
  'That way to log in doesn’t answer. Try again in a moment.':
    'Bu giriş yolu yanıt vermiyor. Biraz sonra yeniden dene.',
  'We’ll email you a link to choose a new one.': 'Sana yeni parola için bir bağlantı göndereceğiz.',
  'Send link': 'Bağlantı gönder',
  'Back to log in': 'Girişe dön',
  'Check your email': 'E-postanı kontrol et',
  'If this address has an account, an email with a link is on its way.':
    'Bu adresin bir hesabı varsa, bağlantı içeren bir e-posta yolda.',
  'An email is on its way to you. Confirm your address with the link in it, then log in.':
    'Sana bir e-posta gönderdik. İçindeki bağlantıyla adresini onayla, sonra giriş yap.',
  'Accounts here are by invitation. If this address was invited, an email is on its way: confirm with the link in it, then log in.':
    'Burada hesaplar davetle açılır. Bu adres davet edildiyse bir e-posta yolda: içindeki bağlantıyla onayla, sonra giriş yap.',
  'This service has no mail server: whoever runs it finds the email in its console.':
    'Bu hizmetin posta sunucusu yok: hizmeti yöneten kişi e-postayı konsolunda bulur.',
  'Confirm your email address': 'E-posta adresini onayla',
  'Enter the password you signed up with, and {email} is yours to log in with.':
    'Kaydolurken seçtiğin parolayı gir; sonra {email} adresiyle giriş yapabilirsin.',
  'Confirm address': 'Adresi onayla',
  'That isn’t the password you signed up with.': 'Kaydolurken seçtiğin parola bu değil.',
  'This address has an account already. Go back to Mirelo and log in.':
    "Bu adresin zaten bir hesabı var. Mirelo'ya dön ve giriş yap.",
  'Your account is ready': 'Hesabın hazır',
  'Go back to Mirelo and log in.': "Mirelo'ya dön ve giriş yap.",
  'Choose a new password': 'Yeni bir parola seç',
  'You’ll be logged out everywhere.': 'Her yerde oturumun kapanacak.',
  'New password': 'Yeni parola',
  'Save password': 'Parolayı kaydet',
  'Your password is changed': 'Parolan değişti',
  'This link is out of date. Ask for a new email.': 'Bu bağlantının süresi doldu. Yeni bir e-posta iste.',
  'This link isn’t complete. Start again from Mirelo.': "Bu bağlantı eksik. Mirelo'dan yeniden başla.",
  'Somebody signed up to Mirelo with this address. If it was you, confirm it within a day.':
    "Biri bu adresle Mirelo'ya kaydoldu. Sendiysen, bir gün içinde onayla.",
  'If it wasn’t you, there is nothing to do.': 'Sen değilsen yapman gereken bir şey yok.',
  'You have a Mirelo account': 'Bir Mirelo hesabın var',
  'Somebody signed up to Mirelo with this address, but it has an account already.':
    "Biri bu adresle Mirelo'ya kaydolmak istedi, ama adresin zaten bir hesabı var.",
  'If it was you, log in. If you forgot your password, the page to log in helps you to a new one.':
    'Sendiysen giriş yap. Parolanı unuttuysan, giriş sayfasından yenisini alabilirsin.',
  'Somebody asked for a new password for your Mirelo account. The link works for a day.':
    'Biri Mirelo hesabın için yeni bir parola istedi. Bağlantı bir gün geçerli.',
  'A file in Mirelo': "Mirelo'da bir dosya",
  'It opens in the application on your computer.': 'Bilgisayarındaki uygulamada açılır.',
  'Mirelo has to be connected to {server}.': "Mirelo'nun {server} adresine bağlı olması gerekir.",
  'This file has no picture yet.': 'Bu dosyanın henüz resmi yok.',
  'Only files that anyone with the link can view show here.':
    'Burada yalnızca bağlantıya sahip herkesin görebildiği dosyalar görünür.',
  'Ask whoever shared it with you.': 'Seninle paylaşan kişiye sor.',
  '{name} invited you to {organization}': '{name} seni {organization} kuruluşuna davet etti',
  '{name} invited you to the organization “{organization}” in Mirelo.':
    "{name} seni Mirelo'da “{organization}” kuruluşuna davet etti.",
  '{name} invited you to “{place}”': '{name} seni “{place}” alanına davet etti',
  '{name} invited you to “{place}” of the organization “{organization}” in Mirelo.':
    "{name} seni Mirelo'da “{organization}” kuruluşunun “{place}” alanına davet etti.",
  'To join, connect Mirelo to {server} and log in with this email address.':
    "Katılmak için Mirelo'yu {server} adresine bağla ve bu e-posta adresiyle giriş yap.",
  'There is nothing here': 'Burada bir şey yok',
  'Check the address.': 'Adresi kontrol et.',
  'There is nothing here, or not for you': 'Burada bir şey yok, ya da sana açık değil',
  'This file was deleted': 'Bu dosya silindi',
  'This link has expired': 'Bu bağlantının süresi doldu',
  'This file isn’t available at the moment': 'Bu dosya şu anda kullanılamıyor',
  'The server is busy. Try again in a moment.': 'Sunucu meşgul. Biraz sonra yeniden dene.',
}
