import { anyOf } from "../text/any-of.ts";

// A false hit sends a person to a page that was readable, so a bare "captcha" or "登录" is never enough: articles
// write about the one, and every shop has the other in its header.

/** Matched against host and path. The query is left out: it holds search words and the address to return to. */
export const CAPTCHA_ADDRESS = anyOf(
  /^(?:www\.)?google\.[a-z.]{2,6}\/sorry(?=\/|$)/,
  /^(?:www\.)?(?:facebook\.com\/checkpoint|instagram\.com\/challenge|linkedin\.com\/checkpoint\/challenge)(?=\/|$)/,
  /^(?:x|twitter)\.com\/account\/access(?=\/|$)/,
  /^(?:[\w-]{1,63}\.)?captcha-delivery\.com(?=\/)/,
  /^wappass\.baidu\.com\/static\/captcha/,
  /(?<=^[^/]{1,253})\/(?:(?:show|splashui\/|website-login\/)?captcha(?:\.html?|\.php)?|antispider)\/?$/,
  /\/errors\/validateCaptcha|\/cdn-cgi\/(?:challenge-platform|l\/chk_captcha)|\/_____tmd_____\/punish/,
  /\/mp\/wappoc_appmsgcaptcha/,
);

export const LOGIN_ADDRESS = anyOf(
  /^accounts\.(?:google\.com|shopify\.com|feishu\.cn|larksuite\.com)(?=\/)/,
  /^login\.(?:microsoftonline|live|taobao|tmall|1688|alibaba|aliexpress|dingtalk|yahoo)\.com(?=\/)/,
  /^passport\.(?:feishu\.cn|(?:larksuite|baidu|jd|weibo|bilibili)\.com)(?=\/)/,
  /(?<=^[^/]{1,253})(?:\/(?:[a-z]{2}(?:-[a-z]{2})?|accounts?|users?|customer|member|auth|sso|passport|admin|uas|i\/flow)){0,3}\/(?:log[-_]?in|sign[-_]?in|authwall|wp-login)(?:\.(?:php|html?|aspx|jsp))?(?=\/|$)/,
);

/** Frames that ask something of the visitor. The invisible ones only score a visit, and sit on ordinary pages. */
export const VERIFICATION_FRAME = anyOf(
  /\/recaptcha\/(?:api2|enterprise)\/anchor(?!.{0,2000}size=invisible)/,
  /hcaptcha\.com\/.{0,200}frame=checkbox(?!-invisible)/,
  /\/\/challenges\.cloudflare\.com\//,
  /\.(?:captcha-delivery|arkoselabs|funcaptcha|geetest)\.com\//,
  /captcha\.(?:qq|gtimg|qcloud)\.com\//,
  /\/verifycenter\/captcha|\/_____tmd_____\/punish/,
);

// The texts are matched after NFKC, which writes "，" as "," and "…" as "...". The first line is the title.

export const ROBOT_CHECK_TEXT = anyOf(
  /^(?:just a moment\.{3}|robot check|robot or human\?|attention required! \| cloudflare|human verification)(?=\n|$)/,
  /(?<=^|\n|[-|] )are you (?:a )?(?:robot|human)\?(?=\n|$)/,
  /(?<!how to )(?:verify(?:ing)?|confirm|prove|make sure|let us know) (?:that )?you(?: are|['’]re) (?:(?:a )?human|not a (?:ro)?bot)\b/,
  /checking (?:your browser before|if the site connection is secure)/,
  /needs to review the security of your connection/,
  /enable javascript and cookies to continue/,
  /(?:detected|noticed) unusual (?:traffic|activity) from your (?:computer|network|ip|device)/,
  /(?:enter|type) the characters you see (?:below|in this image)/,
  /press (?:&|and) hold to confirm/,
  /complete the (?:security check|captcha|challenge below) (?:to|and)\b/,
  /(?:drag|slide) the (?:slider|puzzle piece) to (?:verify|fit|complete)|please slide to verify/,
  /you(?: have|['’]ve) been blocked by network security|prove your humanity|pardon our interruption/,
  /^(?:百度)?(?:安全验证|人机验证|验证码拦截|验证码中间页)(?= [-|] |\n|$)/,
  /请(?:先)?(?:完成|通过|进行)(?:下方|以下|下列)?(?:安全|人机|滑块)验证|完成(?:下方|以下|下列)?验证(?:后|以)(?:即可|才能|再)?继续/,
  /请(?:按住|拖动|向右滑动|向右拖动)(?:下方|左边)?滑块|拖动(?:下方|左边)?滑块(?:以)?完成(?:拼图|验证)/,
  /(?:验证|确认)[您你](?:是否)?(?:是真人|不是机器人)/,
  /检测到[您你]的.{0,12}(?:异常流量|访问异常|请求异常)|[您你]的(?:访问|请求)(?:过于频繁|存在异常)/,
  /请输入(?:下方|图中|以下)的?(?:验证码|字符)(?:以|后)?继续/,
);

export const LOGIN_TEXT = anyOf(
  /^(?:log|sign)[ -]?in(?: or sign up)?(?= [-–|•·/] |\n|$)/,
  /\b(?:log|sign) ?in(?: or sign up)? to (?:continue\b(?! shopping)|(?:view|see|access|read) this (?:page|content|post|profile|document|video|group)|view(?=\.?(?:\n|$)))/,
  /you (?:must|need to|have to) (?:be (?:logged|signed) in|(?:log|sign) ?in) (?:first|to (?:continue|view|see|access|read))/,
  /your session has (?:expired|timed out)[.,]? please (?:log|sign) ?in/,
  /^(?:用户|账号|帐号)?登录(?= [-|] |\n|$)/,
  /登录后(?:即可|才能|方可|才可以?|可以?)?(?:继续(?:访问|浏览|阅读)|访问|(?:查看|阅读|浏览)(?:全文|全部内容|完整内容|更多内容|[该此本](?:页|内容|文档)))/,
  /(?:请先|需要先?)登录(?:后)?(?:再|才能|以)(?:继续|访问|查看|浏览)|请先登录(?=[。!]?(?:\n|$))/,
  /登录(?:状态|信息)?已(?:过期|失效),?请重新登录/,
);
