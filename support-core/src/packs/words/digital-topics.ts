import type { TopicWords } from "./topic-words.ts";

/** Somebody else may be in the account. */
export const ACCOUNT_SECURITY: TopicWords = {
  en: "hacked, compromised, someone else logged in, someone logged in, unknown login, suspicious login, unknown device, stolen account, account stolen, data breach, leaked, phishing, changed my password, changed my email",
  zh: "被盗, 盗号, 被黑, 异地登录, 陌生设备, 不是我登录, 数据泄露, 泄露了, 钓鱼, 密码被改, 邮箱被改",
  ja: "乗っ取, 不正ログイン, 不正アクセス, 見覚えのないログイン, 知らない端末, 情報漏洩, 漏えい, フィッシング, パスワードが変更され",
  de: "gehackt, fremder zugriff, unbekannte anmeldung, unbekanntes gerät, konto gestohlen, datenleck, datenpanne, phishing, passwort wurde geändert",
  fr: "piraté, connexion inconnue, connexion suspecte, appareil inconnu, compte volé, fuite de données, hameçonnage, mot de passe a été changé",
  es: "hackead, hackearon, inicio de sesión sospechoso, inicio de sesión desconocido, dispositivo desconocido, cuenta robada, robaron mi cuenta, filtración de datos, phishing, cambiaron mi contraseña",
  it: "hackerat, accesso sospetto, accesso sconosciuto, dispositivo sconosciuto, account rubato, violazione dei dati, fuga di dati, phishing, password è stata cambiata",
  pt: "hackead, invadiram, invadida, login suspeito, acesso desconhecido, dispositivo desconhecido, conta roubada, vazamento de dados, fuga de dados, phishing, mudaram minha senha",
};

export const DATA_DELETION: TopicWords = {
  en: "delete my data, delete my account, delete all my, erase my data, remove my data, right to be forgotten, gdpr, ccpa, personal data request, copy of my data, export my data, close my account",
  zh: "删除我的数据, 删除我的账号, 删除账户, 注销账号, 注销账户, 删掉我的信息, 个人信息保护, 导出我的数据",
  ja: "データを削除, アカウントを削除, アカウント削除, 個人情報を削除, 個人情報の開示, 退会, データのコピー",
  de: "daten löschen, konto löschen, account löschen, löschung meiner, recht auf vergessen, dsgvo, auskunft über meine daten, datenauskunft",
  fr: "supprimer mes données, supprimer mon compte, effacer mes données, droit à l'oubli, rgpd, suppression de mes données, copie de mes données, fermer mon compte",
  es: "eliminar mis datos, borrar mis datos, eliminar mi cuenta, borrar mi cuenta, derecho al olvido, rgpd, copia de mis datos, cerrar mi cuenta",
  it: "cancellare i miei dati, eliminare i miei dati, cancellare il mio account, eliminare il mio account, diritto all'oblio, gdpr, copia dei miei dati, chiudere il mio account",
  pt: "apagar meus dados, apagar os meus dados, excluir meus dados, excluir minha conta, apagar a minha conta, eliminar a minha conta, direito ao esquecimento, lgpd, rgpd, cópia dos meus dados",
};

export const OUTAGE: TopicWords = {
  en: "is down, are down, went down, site down, service down, outage, downtime, uptime, your sla, the sla, sla credit, service credit, error 500, error 502, error 503, 502 bad gateway, can't reach your, unavailable since",
  zh: "宕机, 挂了, 崩了, 服务中断, 打不开了, 全部无法访问, 停服, 可用性, 服务不可用",
  ja: "サーバーダウン, 障害, 落ちてい, 停止してい, 繋がらない, つながらない, 稼働率, サービス停止",
  de: "ausfall, ausgefallen, nicht erreichbar, server down, störung, verfügbarkeit laut, seite ist down, dienst ist down",
  fr: "en panne, panne de, hors service, inaccessible, interruption de service, indisponib, taux de disponibilité",
  es: "está caído, está caída, caída del servicio, fuera de servicio, interrupción del servicio, no disponible desde",
  it: "non raggiungibile, è giù, disservizio, interruzione del servizio, fuori servizio, non disponibile da",
  pt: "fora do ar, está fora, interrupção do serviço, queda do serviço, indisponível desde, inacessível",
};

/** A subscription went on though its owner wanted it to end. */
export const RENEWAL: TopicWords = {
  en: "cancel my subscription, cancel subscription, cancel my plan, cancel the renewal, forgot to cancel, auto-renew, auto renew, renewed automatically",
  zh: "取消订阅, 退订套餐, 自动续费, 忘了取消, 忘记取消, 续费",
  ja: "解約, 自動更新, サブスクをやめ",
  de: "abo kündigen, kündig, gekündigt, automatische verlängerung, automatisch verlängert",
  fr: "résilier, annuler mon abonnement, renouvellement automatique, renouvelé automatiquement",
  es: "cancelar mi suscripción, cancelar la suscripción, renovación automática, se renovó",
  it: "disdire, disdetta, annullare l'abbonamento, rinnovo automatico, rinnovato automaticamente",
  pt: "cancelar minha assinatura, cancelar a assinatura, cancelar a subscrição, renovação automática, renovou automaticamente",
};

/** Money that was or will be taken, and what it was for. */
export const BILLING: TopicWords = {
  en: "charged, billed, billing, subscription fee, credits, quota, usage limit, overage, downgrade, upgrade my plan, payment failed, card declined",
  zh: "扣费, 扣款, 账单, 积分, 额度, 点数, 用量, 降级, 升级套餐, 支付失败",
  ja: "サブスク, 課金, 引き落と, クレジット残, 利用上限, 使用量, プラン変更, 支払いに失敗, 決済エラー",
  de: "abgebucht, abrechnung, guthaben, kontingent, verbrauch, tarif wechseln, zahlung fehlgeschlagen",
  fr: "prélevé, débité, facturation, crédits, quota, changer de forfait, paiement refusé",
  es: "me han cobrado, me cobraron, facturación, créditos, cuota de uso, cambiar de plan, pago rechazado",
  it: "addebitat, fatturazione, crediti, quota di utilizzo, cambiare piano, pagamento rifiutato",
  pt: "cobraram, fui cobrado, faturamento, faturação, créditos, cota de uso, mudar de plano, pagamento recusado",
};

export const ACCESS: TopicWords = {
  en: "can't log in, cannot log in, can't login, can't sign in, cannot sign in, log in to, reset my password, forgot my password, password reset, verification code, two-factor, 2fa, activation, license key, licence key, serial number, download link, can't download, can't access",
  zh: "登不上, 登录不了, 无法登录, 忘记密码, 重置密码, 验证码, 激活, 注册码, 序列号, 下载链接, 下载不了, 打不开课程",
  ja: "ログインでき, ログイン出来, パスワードを忘れ, パスワード再設定, 認証コード, 二段階認証, ライセンスキー, シリアル番号, アクティベーション, ダウンロードでき, ダウンロードリンク",
  de: "nicht einloggen, nicht anmelden, passwort vergessen, passwort zurücksetzen, bestätigungscode, aktivier, lizenzschlüssel, seriennummer, download-link, nicht herunterladen, kein zugriff",
  fr: "me connecter, mot de passe oublié, réinitialiser mon mot de passe, code de vérification, activation, clé de licence, numéro de série, lien de téléchargement, télécharger",
  es: "iniciar sesión, no puedo entrar, olvidé mi contraseña, restablecer contraseña, código de verificación, activación, clave de licencia, número de serie, enlace de descarga, descargar",
  it: "non riesco ad accedere, effettuare il login, password dimenticata, reimpostare la password, codice di verifica, attivazione, chiave di licenza, numero di serie, link per il download, scaricare",
  pt: "não consigo entrar, fazer login, iniciar sessão, esqueci minha senha, esqueci a palavra-passe, redefinir senha, código de verificação, ativação, chave de licença, número de série, link de download, baixar",
};

export const FAULT: TopicWords = {
  en: "bug, error message, error code, crash, freezes, frozen, doesn't work, does not work, not working, stopped working, won't open, won't load, lost my work, lost my data, sync fail, very slow",
  zh: "报错, 闪退, 卡死, 卡住, 用不了, 不能用, 打不开, 加载不出, 数据丢了, 同步失败, 很卡, 出错",
  ja: "エラー, バグ, 落ちる, フリーズ, 固まる, 動かない, 動きません, 開けない, 開きません, 読み込めない, データが消え, 同期でき, 不具合",
  de: "fehlermeldung, fehlercode, absturz, stürzt ab, friert ein, funktioniert nicht, öffnet nicht, lädt nicht, daten verloren, daten sind weg, synchronisier, sehr langsam",
  fr: "message d'erreur, code d'erreur, ça plante, application plante, logiciel plante, bogue, se fige, ne fonctionne pas, ne marche pas, ne s'ouvre pas, ne charge pas, perdu mes données, synchronisation, très lent",
  es: "mensaje de error, código de error, se cierra solo, se cuelga, se bloquea, no funciona, no abre, no carga, perdí mis datos, sincroniza, muy lento",
  it: "messaggio di errore, codice di errore, si blocca, si chiude da sol, non funziona, non si apre, non si carica, perso i miei dati, sincronizza, molto lento",
  pt: "mensagem de erro, código de erro, travou, travando, fecha sozinho, não funciona, não abre, não carrega, perdi meus dados, sincroniza, muito lento",
};

export const FEATURES: TopicWords = {
  en: "free trial, trial period, which plan, pricing plan, does it support, do you support, is there a way, how do i, how can i, how to, tutorial, integrate, integration, your api, an api, api key, feature request, system requirements, compatible, team plan, does it work on, does it work with",
  zh: "试用, 哪个套餐, 什么套餐, 支持吗, 支不支持, 怎么用, 如何, 怎么设置, 教程, 对接, 集成, 接口, 功能建议, 系统要求, 兼容, 团队版",
  ja: "無料トライアル, お試し, どのプラン, プランの違い, 対応していま, 使い方, 方法を, 設定方法, 連携, 機能要望, 動作環境, 互換, チームプラン",
  de: "testversion, kostenlos testen, welcher tarif, welchen tarif, unterstützt, wie kann ich, wie geht, anleitung, integration, schnittstelle, funktionswunsch, systemanforderungen, kompatibel, team-tarif",
  fr: "essai gratuit, période d'essai, quel forfait, quelle formule, prend en charge, comment faire, comment puis-je, tutoriel, intégration, suggestion de fonction, configuration requise, compatible, offre équipe",
  es: "prueba gratis, prueba gratuita, período de prueba, qué plan, es compatible, cómo puedo, cómo se hace, tutorial, integración, sugerencia de función, requisitos del sistema, plan de equipo",
  it: "prova gratuita, periodo di prova, quale piano, che piano, supporta, come posso, come si fa, tutorial, integrazione, richiesta di funzion, requisiti di sistema, compatibile, piano team",
  pt: "teste grátis, teste gratuito, período de teste, qual plano, que plano, suporta, como posso, como faço, tutorial, integração, sugestão de recurso, requisitos do sistema, compatível, plano de equipe",
};
