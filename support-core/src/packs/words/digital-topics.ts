import type { TopicWords } from "./topic-words.ts";

/** Somebody else may be in the account. */
export const ACCOUNT_SECURITY: TopicWords = {
  en: "hacked, compromised, someone else logged in, someone logged in, unknown login, suspicious login, unknown device, stolen account, account stolen, data breach, leaked, phishing, changed my password, changed my email, login from, sign-in from, login i don't, login i do not, device i don't, into my account without, got into my account, broke into my account, unauthorized access, unauthorised access, unauthorized login, password was changed, email was changed, using my account, account was taken over, account has been taken over, i didn't do it",
  zh: "被盗, 盗号, 被黑, 异地登录, 陌生设备, 不是我登录, 数据泄露, 泄露了, 钓鱼, 密码被改, 邮箱被改, 登录了我的, 别人登录, 登了我的, 不是我本人, 账号异常, 账户异常, 被别人用, 别人在用我的, 密码被人改",
  ja: "乗っ取, 不正ログイン, 不正アクセス, 見覚えのないログイン, 知らない端末, 情報漏洩, 漏えい, フィッシング, パスワードが変更され, 誰かがログイン, 勝手にログイン, 第三者が, 身に覚えのないログイン, 勝手に使われ, 勝手に変更され",
  de: "gehackt, fremder zugriff, unbekannte anmeldung, unbekanntes gerät, konto gestohlen, datenleck, datenpanne, phishing, passwort wurde geändert, in mein konto eingeloggt, in meinem konto, fremder login, unbefugt, übernommen worden, account wurde übernommen, konto wurde übernommen, jemand nutzt mein, jemand benutzt mein",
  fr: "piraté, connexion inconnue, connexion suspecte, appareil inconnu, compte volé, fuite de données, hameçonnage, mot de passe a été changé, connecté à mon compte, accès non autorisé, connecté sur mon compte, utilise mon compte, compte a été volé",
  es: "hackead, hackearon, inicio de sesión sospechoso, inicio de sesión desconocido, dispositivo desconocido, cuenta robada, robaron mi cuenta, filtración de datos, phishing, cambiaron mi contraseña, entrado en mi cuenta, entró en mi cuenta, accedido a mi cuenta, acceso no autorizado, usando mi cuenta, usa mi cuenta, usa mi contraseña",
  it: "hackerat, accesso sospetto, accesso sconosciuto, dispositivo sconosciuto, account rubato, violazione dei dati, fuga di dati, phishing, password è stata cambiata, entrato nel mio account, accesso non autorizzato, accesso al mio account, usa il mio account, usando il mio account",
  pt: "hackead, invadiram, invadida, login suspeito, acesso desconhecido, dispositivo desconhecido, conta roubada, vazamento de dados, fuga de dados, phishing, mudaram minha senha, entrou na minha conta, acessou minha conta, acesso não autorizado, usando minha conta, usando a minha conta, usa a minha conta",
};

/**
 * Covers more than deletion: asking for a copy or an export of one's data, or naming a privacy
 * law, counts too. The law's short name changes with the language, so gdpr stands in English and
 * Italian, dsgvo in German, rgpd in French, Spanish and Portuguese. Verb forms are listed one by
 * one, since "supprimer mon compte" doesn't contain "supprimez mon compte", and "apagar os meus
 * dados" stands beside "apagar meus dados" because the article breaks the phrase. "注销账" is the
 * shared start of "注销账号" and "注销账户", and "注销帐" does the same for the other spelling. Ending just a
 * subscription belongs to RENEWAL.
 */
export const DATA_DELETION: TopicWords = {
  en: "delete my data, delete my account, delete all my, erase my data, remove my data, right to be forgotten, gdpr, ccpa, personal data request, copy of my data, export my data, close my account, remove all my, remove my account, remove my personal, delete my personal, delete my profile, erase all my, erase my account, deactivate my account, wipe my data",
  zh: "删除我的数据, 删除我的账号, 删除账户, 注销账号, 注销账户, 删掉我的信息, 个人信息保护, 导出我的数据, 注销我的, 注销账, 注销帐, 销号, 删除账号, 删除我的个人, 清除我的",
  ja: "データを削除, アカウントを削除, アカウント削除, 個人情報を削除, 個人情報の開示, 退会, データのコピー",
  de: "daten löschen, konto löschen, account löschen, löschung meiner, recht auf vergessen, dsgvo, auskunft über meine daten, datenauskunft, löscht mein konto, löscht meinen account, lösch mein, löschen sie mein, löschen sie alle meine, löscht alle meine, daten zu löschen, konto zu löschen",
  fr: "supprimer mes données, supprimer mon compte, effacer mes données, droit à l'oubli, rgpd, suppression de mes données, copie de mes données, fermer mon compte, supprimer toutes mes, supprimez mon compte, supprimez mes données, clôturer mon compte, effacer mon compte",
  es: "eliminar mis datos, borrar mis datos, eliminar mi cuenta, borrar mi cuenta, derecho al olvido, rgpd, copia de mis datos, cerrar mi cuenta, eliminar todos mis, borrar todos mis, eliminen mis datos, borren mis datos, eliminen mi cuenta",
  it: "cancellare i miei dati, eliminare i miei dati, cancellare il mio account, eliminare il mio account, diritto all'oblio, gdpr, copia dei miei dati, chiudere il mio account, cancellare tutti i miei, eliminare tutti i miei, cancellate i miei dati, eliminate il mio account, cancellate il mio account",
  pt: "apagar meus dados, apagar os meus dados, excluir meus dados, excluir minha conta, apagar a minha conta, eliminar a minha conta, direito ao esquecimento, lgpd, rgpd, cópia dos meus dados, deletar minha conta, deletar meus dados, encerrar minha conta, excluir a minha conta, excluam minha conta, apagar todos os meus",
};

/**
 * The service fails for everybody, or the customer asks about promised availability: uptime, sla
 * and service credits belong here as well. Status codes come with a word beside them, as in "error
 * 502" or "502 bad gateway", so a bare 502 in an order number or a price doesn't count. English
 * "offline" is tied to a site or service in the same way, because "work offline" is a question for
 * FEATURES. Some overlap with neighbouring lists remains: "service credits" also holds "credits"
 * from BILLING, and "打不开了" also holds "打不开" from FAULT. The stem "indisponib" fits both
 * "indisponible" and "indisponibilité".
 */
export const OUTAGE: TopicWords = {
  en: "is down, are down, went down, site down, service down, outage, downtime, uptime, your sla, the sla, sla credit, service credit, error 500, error 502, error 503, 502 bad gateway, can't reach your, unavailable since, site is offline, service is offline, completely offline, entire site is, whole site is, service unavailable, nobody can access, no one can access, nobody can log in",
  zh: "宕机, 挂了, 崩了, 服务中断, 打不开了, 全部无法访问, 停服, 可用性, 服务不可用, 全公司都打不开, 所有人都打不开, 服务器崩",
  ja: "サーバーダウン, 障害, 落ちてい, 停止してい, 繋がらない, つながらない, 稼働率, サービス停止, サーバーが落ち, 全員アクセス",
  de: "ausfall, ausgefallen, nicht erreichbar, server down, störung, verfügbarkeit laut, seite ist down, dienst ist down, komplett offline, seite ist offline",
  fr: "en panne, panne de, hors service, inaccessible, interruption de service, indisponib, taux de disponibilité, serveur est down, site est down",
  es: "está caído, está caída, caída del servicio, fuera de servicio, interrupción del servicio, no disponible desde, no funciona para nadie, servidor caído",
  it: "non raggiungibile, è giù, disservizio, interruzione del servizio, fuori servizio, non disponibile da, non è raggiungibile, irraggiungibile, sono giù",
  pt: "fora do ar, está fora, interrupção do serviço, queda do serviço, indisponível desde, inacessível, saiu do ar, caiu para todos",
};

/** A subscription went on though its owner wanted it to end. */
export const RENEWAL: TopicWords = {
  en: "cancel my subscription, cancel subscription, cancel my plan, cancel the renewal, forgot to cancel, auto-renew, auto renew, renewed automatically, cancel the subscription, cancel my membership, end my subscription, stop my subscription, want to cancel, like to cancel",
  zh: "取消订阅, 退订套餐, 自动续费, 忘了取消, 忘记取消, 续费, 取消会员, 取消自动, 关闭自动续, 退订",
  ja: "解約, 自動更新, サブスクをやめ, サブスク解除, 自動課金, 更新を止め",
  de: "abo kündigen, kündig, gekündigt, automatische verlängerung, automatisch verlängert, abo beenden, abo stornieren",
  fr: "résilier, annuler mon abonnement, renouvellement automatique, renouvelé automatiquement, me désabonner, arrêter mon abonnement, résiliation, veux annuler",
  es: "cancelar mi suscripción, cancelar la suscripción, renovación automática, se renovó, cancelo la suscripción, cancelo mi suscripción, cancelar suscripción, dar de baja, darme de baja, anular la suscripción, quiero cancelar",
  it: "disdire, disdetta, annullare l'abbonamento, rinnovo automatico, rinnovato automaticamente, disdico, cancellare l'abbonamento, cancello l'abbonamento, annullo l'abbonamento, voglio cancellare l'abbonamento",
  pt: "cancelar minha assinatura, cancelar a assinatura, cancelar a subscrição, renovação automática, renovou automaticamente, cancelo a assinatura, cancelo minha assinatura, cancelar assinatura, cancelar o plano, cancelar meu plano, quero cancelar",
};

/** Money that was or will be taken, and what it was for. */
export const BILLING: TopicWords = {
  en: "charged, billed, billing, subscription fee, credits, quota, usage limit, overage, downgrade, upgrade my plan, payment failed, card declined, why did you charge, charge on my card, payment method, update my card, cheaper plan, switch plan, change my plan, switch to the, my receipts",
  zh: "扣费, 扣款, 账单, 积分, 额度, 点数, 用量, 降级, 升级套餐, 支付失败, 扣了我, 扣钱, 怎么收费, 付款方式, 换套餐, 改套餐",
  ja: "サブスク, 課金, 引き落と, クレジット残, 利用上限, 使用量, プラン変更, 支払いに失敗, 決済エラー, 支払い方法, 請求され, プランを変更",
  de: "abgebucht, abrechnung, guthaben, kontingent, verbrauch, tarif wechseln, zahlung fehlgeschlagen, zahlungsmethode, zahlungsart, belastet",
  fr: "prélevé, débité, facturation, crédits, quota, changer de forfait, paiement refusé, moyen de paiement, facturé, prélèvement",
  es: "me han cobrado, me cobraron, facturación, créditos, cuota de uso, cambiar de plan, pago rechazado, me cobran, método de pago, cargo en mi tarjeta",
  it: "addebitat, fatturazione, crediti, quota di utilizzo, cambiare piano, pagamento rifiutato, metodo di pagamento, prelevat",
  pt: "cobraram, fui cobrado, faturamento, faturação, créditos, cota de uso, mudar de plano, pagamento recusado, cobrança, forma de pagamento, método de pagamento, debitad",
};

/**
 * The owner can't get in, or can't get at what was bought: logins, codes, licence keys and
 * downloads. Someone else getting in is ACCOUNT_SECURITY instead. Small differences in spelling
 * need entries of their own: "can't login" isn't part of "can't log in", and "link expired" isn't
 * part of "link has expired". Apostrophes are the straight kind, so text typed with curly ones
 * fits only after they are turned into straight ones. Japanese "ログインでき" stops before the ending to
 * take in both "ログインできない" and "ログインできません", with "ログイン出来" for the kanji spelling. German "aktivier"
 * likewise fits "aktivieren" and "Aktivierung" in lower case.
 */
export const ACCESS: TopicWords = {
  en: "can't log in, cannot log in, can't login, can't sign in, cannot sign in, log in to, reset my password, forgot my password, password reset, verification code, two-factor, 2fa, activation, license key, licence key, serial number, download link, can't download, can't access, reset link, link expired, link has expired, license is invalid, licence is invalid, invalid license, invalid key, locked out",
  zh: "登不上, 登录不了, 无法登录, 忘记密码, 重置密码, 验证码, 激活, 注册码, 序列号, 下载链接, 下载不了, 打不开课程, 链接失效, 登陆不",
  ja: "ログインでき, ログイン出来, パスワードを忘れ, パスワード再設定, 認証コード, 二段階認証, ライセンスキー, シリアル番号, アクティベーション, ダウンロードでき, ダウンロードリンク, 登録できません, 登録できない, リンクの期限",
  de: "nicht einloggen, nicht anmelden, passwort vergessen, passwort zurücksetzen, bestätigungscode, aktivier, lizenzschlüssel, seriennummer, download-link, nicht herunterladen, kein zugriff, link ist abgelaufen, ausgesperrt",
  fr: "me connecter, mot de passe oublié, réinitialiser mon mot de passe, code de vérification, activation, clé de licence, numéro de série, lien de téléchargement, télécharger, lien a expiré, lien expiré",
  es: "iniciar sesión, no puedo entrar, olvidé mi contraseña, restablecer contraseña, código de verificación, activación, clave de licencia, número de serie, enlace de descarga, descargar, enlace ha caducado, enlace caducado, enlace expirado",
  it: "non riesco ad accedere, effettuare il login, password dimenticata, reimpostare la password, codice di verifica, attivazione, chiave di licenza, numero di serie, link per il download, scaricare, link è scaduto, link scaduto",
  pt: "não consigo entrar, fazer login, iniciar sessão, esqueci minha senha, esqueci a palavra-passe, redefinir senha, código de verificação, ativação, chave de licença, número de série, link de download, baixar, link expirou, link expirado",
};

/**
 * The software itself misbehaves for this customer. Words with a second meaning are kept inside a
 * phrase: French "plante" is also a plant, so it stands as "ça plante" or "plante quand", and
 * Portuguese "trava" is also a lock, so it stands as "app trava" or "trava ao", while the plain
 * verb forms "travou" and "travando" stand alone. German "stürzt" is listed beside "stürzt ab"
 * because other words may come between, as in "stürzt immer wieder ab". Several entries, such as
 * "not working" and "funktioniert nicht", are also in DEFECT for goods; the two lists are separate
 * strings, so an edit to one doesn't reach the other.
 */
export const FAULT: TopicWords = {
  en: "bug, error message, error code, crash, freezes, frozen, doesn't work, does not work, not working, stopped working, won't open, won't load, lost my work, lost my data, sync fail, very slow, an error, error when, glitch, blank screen, white screen, black screen, doesn't sync, not syncing, won't start, won't save, can't save, can't open, can't export, can't upload, keeps loading, stuck on, does nothing, laggy, since the update, since the last update, slow since",
  zh: "报错, 闪退, 卡死, 卡住, 用不了, 不能用, 打不开, 加载不出, 数据丢了, 同步失败, 很卡, 出错, 白屏, 黑屏, 保存不了, 导不出, 同步不了, 一直转圈, 一直加载, 更新后, 特别卡, 没反应",
  ja: "エラー, バグ, 落ちる, フリーズ, 固まる, 動かない, 動きません, 開けない, 開きません, 読み込めない, データが消え, 同期でき, 不具合, 落ちます, 落ちてしま, 保存でき, 表示されない, 表示されません, 真っ白, 反応しません, 反応しない, アップデート後",
  de: "fehlermeldung, fehlercode, absturz, stürzt ab, friert ein, funktioniert nicht, öffnet nicht, lädt nicht, daten verloren, daten sind weg, synchronisier, sehr langsam, fehler beim, einen fehler, stürzt, abgestürzt, hängt sich auf, weißer bildschirm, nicht speichern, nicht exportieren, nicht öffnen, seit dem update, geht nichts mehr, reagiert nicht",
  fr: "message d'erreur, code d'erreur, ça plante, application plante, logiciel plante, bogue, se fige, ne fonctionne pas, ne marche pas, ne s'ouvre pas, ne charge pas, perdu mes données, synchronisation, très lent, une erreur, erreur lors, écran blanc, se bloque, plante quand, depuis la mise à jour, rien ne marche, ne répond plus, plante au démarrage",
  es: "mensaje de error, código de error, se cierra solo, se cuelga, se bloquea, no funciona, no abre, no carga, perdí mis datos, sincroniza, muy lento, un error, da error, error al, se cierra, pantalla en blanco, no puedo abrir, no puedo exportar, desde la actualización, no responde",
  it: "messaggio di errore, codice di errore, si blocca, si chiude da sol, non funziona, non si apre, non si carica, perso i miei dati, sincronizza, molto lento, un errore, dà errore, errore durante, si chiude, schermata bianca, non riesco ad aprire, non riesco a salvare, crash, dall'aggiornamento, dopo l'aggiornamento, non risponde",
  pt: "mensagem de erro, código de erro, travou, travando, fecha sozinho, não funciona, não abre, não carrega, perdi meus dados, sincroniza, muito lento, um erro, dá erro, erro ao, tela branca, fecha sozinh, não consigo salvar, não consigo abrir, depois da atualização, desde a atualização, ficou lento, não responde, aplicativo trava, app trava, programa trava, trava quando, trava ao",
};

/**
 * Questions from people choosing a plan or learning what the software can do. Many entries are
 * bare openings of a question, such as "how do i", "如何" or "ありますか", which makes this the broadest
 * list here: they say that something is asked, not what about. So a message that fits this list
 * may well fit a narrower one too, as "how can i reset my password" does with ACCESS. Chinese "支持"
 * doesn't stand alone, since it can also mean backing or help; it comes with a question word or an
 * object, as in "是否支持" or "支持中文". The limits on users, seats and devices belong here, not under
 * BILLING.
 */
export const FEATURES: TopicWords = {
  en: "free trial, trial period, which plan, pricing plan, does it support, do you support, is there a way, how do i, how can i, how to, tutorial, integrate, integration, your api, an api, api key, feature request, system requirements, compatible, team plan, does it work on, does it work with, difference between, use it offline, work offline, is there an, is there a, can i use, can i import, can i export, does it have, dark mode, available for mac, available for windows, on linux, a demo, what's included, share one account, how many users, how many seats, how many devices, can we share",
  zh: "试用, 哪个套餐, 什么套餐, 支持吗, 支不支持, 怎么用, 如何, 怎么设置, 教程, 对接, 集成, 接口, 功能建议, 系统要求, 兼容, 团队版, 能不能, 可以导, 离线, 有什么区别, 手机版, 免费版, 有没有手机, 有没有免费, 是否支持, 支持中文, 支持苹果, 支持安卓, 支持导, 支持多, 几个人一起, 几个人用, 几台设备, 多少人",
  ja: "無料トライアル, お試し, どのプラン, プランの違い, 対応していま, 使い方, 方法を, 設定方法, 連携, 機能要望, 動作環境, 互換, チームプラン, 無料プラン, 料金プラン, できますか, オフライン, 使えますか, ありますか, 何人まで, 何台まで",
  de: "testversion, kostenlos testen, welcher tarif, welchen tarif, unterstützt, wie kann ich, wie geht, anleitung, integration, schnittstelle, funktionswunsch, systemanforderungen, kompatibel, team-tarif, gibt es, unterschied zwischen, offline nutzen, kann man, für mac, für windows, wie viele nutzer, wie viele geräte, wie viele benutzer",
  fr: "essai gratuit, période d'essai, quel forfait, quelle formule, prend en charge, comment faire, comment puis-je, tutoriel, intégration, suggestion de fonction, configuration requise, compatible, offre équipe, y a-t-il, puis-je, peut-on, hors ligne, différence entre, existe-t-il, combien d'utilisateurs, combien d'appareils",
  es: "prueba gratis, prueba gratuita, período de prueba, qué plan, es compatible, cómo puedo, cómo se hace, tutorial, integración, sugerencia de función, requisitos del sistema, plan de equipo, hay prueba, se puede, puedo usar, sin conexión, diferencia entre, funciona con, cuántos usuarios, cuántos dispositivos",
  it: "prova gratuita, periodo di prova, quale piano, che piano, supporta, come posso, come si fa, tutorial, integrazione, richiesta di funzion, requisiti di sistema, compatibile, piano team, c'è una prova, si può, posso usare, offline, differenza tra, funziona con, quanti utenti, quanti dispositivi",
  pt: "teste grátis, teste gratuito, período de teste, qual plano, que plano, suporta, como posso, como faço, tutorial, integração, sugestão de recurso, requisitos do sistema, compatível, plano de equipe, posso usar, dá para, diferença entre, offline, vocês têm, tem versão, funciona com, quantos usuários, quantos utilizadores, quantos dispositivos",
};
