import type { Catalogue } from '../runtime.ts'

/** Turkish for agents: what they ask their owner, and what they are handed. */
export const agents: Catalogue = {
  'move files to the trash': 'dosyaları çöp kutusuna taşımak',
  'restore this file to an earlier version': 'bu dosyayı önceki bir sürümüne döndürmek',
  'publish this file as a library': 'bu dosyayı kitaplık olarak yayımlamak',
  'share this file': 'bu dosyayı paylaşmak',
  'delete a comment': 'bir yorumu silmek',
  'post a comment that notifies people': 'kişilere bildirim gönderen bir yorum yazmak',
  'run a plugin': 'bir eklenti çalıştırmak',
  '“{name}” is larger than {mb} MB': '“{name}” {mb} MB’tan büyük',
  '“{name}” is empty': '“{name}” boş',
  '“{name}” isn’t a PDF, PNG, JPEG, WebP or GIF': '“{name}” PDF, PNG, JPEG, WebP veya GIF değil',
  '“{name}” couldn’t be read': '“{name}” okunamadı',
  'Up to {n} files a message': 'Bir mesaja en fazla {n} dosya eklenebilir',
  'Add files and photos': 'Dosya ve fotoğraf ekle',
  'Images and PDFs': 'Görseller ve PDF’ler',
  "The MCP server isn't running": 'MCP sunucusu çalışmıyor',
  "Connect {client} to this app's MCP server?": '{client} bu uygulamanın MCP sunucusuna bağlansın mı?',
  'This adds a “{server}” server ({url}, with its access token) to {path}. Nothing else in the file changes, and a copy of it is kept next to it. {client} can then read and edit the file you have open here.':
    'Bu işlem {path} dosyasına erişim anahtarıyla birlikte bir “{server}” sunucusu ({url}) ekler. Dosyada başka hiçbir şey değişmez ve yanında bir kopyası saklanır. Ardından {client} burada açık olan dosyayı okuyup düzenleyebilir.',
}
