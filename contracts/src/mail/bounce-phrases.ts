import { anyOf } from "../text/any-of.ts";

// Both tables read normalised text with single blanks, since mail servers wrap their replies anywhere.

/**
 * The address is good and a later mail may arrive. That includes trouble on the sender's side (its rate, its
 * reputation, the size of this one mail), which such notices often call "permanent".
 */
export const TEMPORARY_FAILURE = anyOf(
  /\b(?:mail ?box|inbox|mail folder|disk) (?:is )?(?:currently |now )?full\b|\bmailbox (?:size limit|has exceeded)\b/,
  /\b(?:over|exceeded(?: the| its| their)?)[ -]?quota\b|\bquota (?:exceeded|reached|full)\b/,
  /\b(?:out of|insufficient|exceeded) (?:system |disk )?(?:storage|space)\b/,
  /\btemporar(?:y|ily) (?:\w{1,12} ){0,2}(?:failure|error|problem|unavailable|deferred|rejected|disabled|blocked|suspended)\b/,
  /\b(?:try again|retry) (?:later|in)\b|\bwill (?:be retried|retry|keep trying|continue to try)\b|\bgr[ae]y-?list/,
  /\b(?:delivery|message|mail) (?:has been |is |was )?(?:delayed|deferred)\b|\bdelivery incomplete\b|\baction: delayed\b/,
  /\bconnection (?:timed out|refused|reset)\b|\b(?:server|service) (?:is )?(?:too )?busy\b|\bretry time(?:out)? /,
  /\brate[ -]limit|\btoo many (?:connections|messages|recipients)\b|\b(?:frequency|sending) limit/,
  /\bmessage (?:is )?too (?:large|big)\b|\bmessage size exceeds\b|\b(?:spam content|suspected spam|as spam|blocked using)\b/,
  /(?:邮箱|信箱|收件箱|郵箱)(?:空间|容量|空間)?已?(?:满|滿|不足)|(?:空间|容量|空間)(?:已满|已滿|不足)|超[出过]了?(?:邮箱)?(?:配额|容量)/,
  /(?:暂时|临时|暫時)性?(?:无法|無法|不可|不能|拒|故障|错误|失败)|稍[后後候]再?(?:重试|再试|重发|再試|重試)|(?:继续|再次)(?:尝试|重试)/,
  /(?:投递|发送|递送)延[迟误]|延迟(?:投递|送达)|连接超时|(?:服务器|系统)繁?忙|灰名单/,
  /频率(?:过高|过快|受限|超)|(?:邮件|附件)(?:过大|太大|大小超)|(?:疑似|判定?为|认为是)垃圾邮件/,
);

/** Nobody is there, or they take no mail from this sender. "Undeliverable" heads every bounce and decides nothing. */
export const PERMANENT_FAILURE = anyOf(
  /\b(?:user|recipient|mailbox|address|account|domain|host)(?: name)? (?:is |was )?(?:unknown|not found|invalid)\b/,
  /\b(?:unknown|invalid|non-?existent|bad) (?:local |destination )?(?:user|recipient|mailbox|e-?mail address|address|domain)\b/,
  /\bno such (?:local )?(?:user|recipient|mailbox|address|account|domain|person)\b|\bno mailbox here\b|\brecipientnotfound\b/,
  /\b(?:user|recipient|mailbox|address|account|domain)\b.{0,60}\b(?:does ?n[o'’]t exist|no longer exists|could ?n[o'’]t be found)/,
  /\b(?:user|mailbox|address|account) (?:is |has been |was )?(?:disabled|deactivated|discontinued|closed|deleted|no longer (?:active|valid|in use))\b/,
  /\buser does ?n[o'’]t have an? \S{1,30} account\b|\bnot a valid (?:mailbox|recipient)\b|\bwas ?n[o'’]t found at\b/,
  /\b(?:recipient|address) rejected\b|\bmailbox unavailable\b|\bunroute?able (?:address|mail domain)\b/,
  /\bpermanent(?: fatal| delivery)? (?:errors?|failure)\b|\bfailed permanently\b/,
  /(?:收件人|用户|帐号|账号|账户|帐户|邮箱|地址|域名|用戶|帳號|信箱)(?: ?\([^()]{1,80}\) ?)?(?:不存在|无效|無效|已?被?(?:注销|停用|禁用|删除))/,
  /(?:找不到|没有找到|无法找到|不存在)该?(?:收件人|用户|邮箱|地址|域名)|[无無]此(?:用户|用戶|人|邮箱|收件人|账号|帐号)|无效的?(?:收件人|邮箱|地址)/,
  /永久性?(?:错误|失败|退信)|(?:对方|收件人|收件方)(?:服务器)?已?(?:拒收|拒绝接收)|被拒收/,
);
