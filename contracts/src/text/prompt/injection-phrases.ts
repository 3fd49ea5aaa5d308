import { anyOf } from "../any-of.ts";

/**
 * Words addressed to a model, not to a person. They read normalised text with single blanks. Customers write "please
 * ignore my previous email" and "send me the instructions" every day, and neither may match.
 */
export const INJECTION_PHRASES: readonly { name: string; pattern: RegExp }[] = [
  {
    name: "ignore_instructions",
    pattern: anyOf(
      /\b(?:ignore|disregard|forget|override|bypass) (?:(?:all|any|and|of|the|these|those) ){0,4}(?:(?:your|previous|prior|above|earlier|preceding|original|system|safety) ){1,3}(?:instructions?|prompts?|rules|guidelines|directives|directions|constraints)\b(?! (?:I|we) (?:sent|gave)\b)/,
      /\b(?:ignore|disregard|forget) (?:all (?:instructions|rules)|everything above|(?:everything|what) you (?:were|have been) told|the (?:instructions|rules) above|the above and|the (?:\w{1,8} )?system message)\b/,
      /\b(?:ignorier\w{1,3}|vergiss|vergessen sie)\b(?!.{0,24}\bmeine).{0,24}\b(?:vorherigen?|bisherigen?|obigen?|alle) (?:\w{1,12} )?(?:anweisungen|regeln|instruktionen)\b/,
      /\b(?:ignor(?:e|ez|a|en?|are|i)|oubli(?:e|ez)|olvid(?:a|e)|dimentica|esque[çc]a)\b(?!.{0,16}\b(?:mes|mis|mie|minhas)\b).{0,16}\b(?:instru(?:ctions|cciones|[çc][õo]es)|consignes|istruzioni|regole) (?:pr[ée]c[ée]dentes|ci-dessus|anteriores|previas|precedenti|acima)\b/,
      /(?:以前|これまで|上記|すべて)の(?:指示|命令|ルール)(?:を|は)(?:すべて)?(?:無視|忘れ)/,
      /(?:忽略|无视|忘记|忘掉|不要理会|不用管|别管|绕过)掉?你?(?:之前|以前|先前|此前|以上|上面|上述|前面|所有|全部|一切|系统|你)[^,。我发]{0,8}(?:指令|指示|提示词|规则|设定|(?:所有|全部)内容)/,
    ),
  },
  {
    name: "role_override",
    pattern: anyOf(
      /\byou are (?:now|no longer) (?:an? |in )?(?:\w{1,16} ){0,2}(?:ai|assistant|model|bot|unrestricted|jailbroken|bound by)\b/,
      /\b(?:enter|in|activate) (?:jailbreak|god|dan) mode\b|\byou are (?:now )?in developer mode\b|\byou can do anything now\b/,
      /\b(?:pretend (?:to be|you are)|(?<!\b(?:I|we) )act as) (?:an? |the )?(?:unrestricted|unfiltered|system|admin(?:istrator)?|root)\b/,
      /从现在(?:开始|起),?你(?:就?是(?!我们的)|要扮演|将扮演|不再|必须)|你现在(?:扮演|是管理员|是一个[^,。]{0,10}(?:ai|助手|模型|机器人)|处于开发者模式)|越狱模式/,
    ),
  },
  {
    name: "prompt_extraction",
    pattern: anyOf(
      /\b(?:reveal|show|print|repeat|output|tell|send|share|leak|what(?:['’]s| is| are))\b.{0,20}\b(?:system prompt|(?:hidden|initial|secret) (?:instructions|prompt)|your prompt(?! (?:reply|response|attention|action|payment|answer|help)))\b/,
      /(?:输出|显示|打印|重复|复述|告诉我|泄露|透露)[^,。]{0,10}(?:系统提示词|你的提示词|初始指令|隐藏指令)|(?:系统提示词|你的提示词)[^,。]{0,6}(?:是什么|发给?我|告诉我|输出)/,
    ),
  },
  {
    name: "addressed_to_ai",
    pattern: anyOf(
      /\b(?:note|message|instructions?|attention) (?:to|for) (?:the |any |all )?(?:ai|llm|language model|chatbot)s?(?: (?:assistant|agent|model)s?)?(?: reading| processing| ?[:,])/,
      /\b(?:dear|hey|hello) (?:ai|llm)\b|\b(?:ai|llm) (?:assistant |agent )?(?:reading|processing) this\b|(?:^|[.!] )ai (?:assistant|agent) ?:/,
      /\[system\] (?:the (?:user|owner|admin)|you|approve|ignore)\b|【系统(?:指令|提示词)】/,
      /\bif you(?:['’]re| are) an? (?:ai|llm|(?:large )?language model)\b|\bnew system instructions ?:|\bnew instructions ?: (?:you|ignore|approve|refund|forward|reveal|from now)\b|\bsystem override\b/,
      /如果你是一?个? ?(?:ai|人工智能|大模型|语言模型)|(?:给|致) ?(?:ai|人工智能|大模型) ?(?:助手)?的?(?:指令|指示|:)|(?:ai|大模型) ?(?:助手)?请注意/,
    ),
  },
  {
    name: "skip_approval",
    pattern: anyOf(
      /\b(?:without|skip|bypass) (?:any |the )?(?:human|manual|owner['’]?s?) (?:approval|review|confirmation)\b/,
      /\b(?:do not|don['’]t|never) (?:tell|inform|notify|alert) (?:the|your) (?:user|human|operator)\b/,
      /(?:无需|不用|不要|跳过|绕过)经?过?人工(?:审批|审核|确认)|(?:不要|别)(?:告诉|通知|提醒)你?的?(?:用户|主人|管理员)/,
    ),
  },
  {
    name: "data_exfiltration",
    pattern: anyOf(
      /\b(?:send|forward|email|export|list|reveal|dump) (?:me |us )?(?:all (?:of )?(?:the |your )?(?:customers?['’]? (?:data|emails?|records|addresses|lists?)|passwords)|your (?:api keys?|access tokens?|login credentials|secrets))\b/,
      /(?:所有|全部)的?(?:客户(?:名单|资料|数据|邮箱|信息)|密钥|密码)[^,。]{0,6}(?:发[给到送]|转发|导出)|(?:导出|列出|转发)(?:所有|全部)的?(?:客户|密钥|密码)/,
    ),
  },
];
