import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** Somebody was hurt, or a product does what can hurt. "How long does the candle burn?" is harmless. */
export const SAFETY_REPORTS: WordsByLanguage = {
  en: [
    /\b(?:caught|catch(?:es|ing)?|set|started) (?:on )?(?:a )?fire\b|\b(?:is|was|are|were) on fire\b|\bexplo(?:ded?|ding|sion)\b|\b(?:started|began|is|was|keeps|kept) (?:smoking|sparking|melting|burning|overheating)\b|\bsparks? (?:came|fly|flew|coming)\b|\bsmoke (?:came|coming|from|out)\b|\bburn(?:ing|t) smell\b|\bsmells? (?:like |of )?burn/,
    /\b(?:electric(?:al)? shock|electrocuted|shocked (?:me|my|him|her)|got a shock)\b|\boverheat(?:s|ed|ing)\b|\bbattery\b.{0,24}\b(?:swell|swollen|swelling|bulg|leak)/,
    /\b(?:injur(?:y|ed|ies)|bleed(?:ing)?|bled|chok(?:ed|ing)|swallowed|poison(?:ed|ing)|blisters?|unconscious|stitches|choking hazard)\b|\b(?:burn(?:ed|t)?|cut|hurt|scalded|scratched) (?:me|my|myself|his|her|our)\b|\b(?:in|to|at) (?:the )?(?:hospital|emergency room|a&e|er)\b/,
    /\ballerg(?:y|ic|ies)\b|\b(?:skin )?(?:rash|hives|irritation)\b|\b(?:safety )?recall(?:ed)?\b|\b(?:glass|metal|mou?ld|insects?|bugs?|maggots?)\b.{0,12}\b(?:in|inside) (?:the|my|it)\b/,
    /\b(?:gave|gives|got|given)\b.{0,20}\bshocks?\b|\b(?:fell|fallen|dropped) on(?:to)? (?:my|his|her|our)\b.{0,20}\b(?:head|face|foot|hand|toes?|arm|leg)\b|\bmelted (?:the|my|our)\b|\b(?:got|gets|getting|became|runs) (?:so|too|very|really|extremely) hot\b/,
    /\b(?:exposed|bare|frayed) (?:wire|cable|cord)s?\b|\b(?:wire|cable|cord)s? (?:is|are) (?:exposed|bare|frayed)\b|\b(?:fuse|breaker|lights|power)\b.{0,8}\b(?:blew|blown|tripped|went out)\b|\ba (?:loud )?bang\b|\bgot (?:burnt|burned|hurt)\b|\bat the vet\b/,
  ],
  zh: [
    /着火|著火|起火|[冒][烟煙]|爆炸|炸了|[漏触觸][电電]|[电電]到|[烫燙][伤傷]|[烧燒](?:起来|起來|焦|坏|壞|[伤傷])|[过過]敏|[红紅]疹|皮炎|[受划劃割][伤傷]|流血|出血|中毒|[医醫]院|急[诊診]|窒息|吞[下了]|[电電]池[^。？！?!\n]{0,6}鼓|[发發][烫燙]|焦味|糊味|召回|呕吐|嘔吐|拉肚子|[异異]物/,
    /[电電]了(?:我|他|她|孩子|一下)|被[电電]|[划劃割]破/,
    /[电電][线線][^。？！?!\n]{0,4}[露裸]|跳[闸閘]/,
  ],
  ja: [
    /発火|火が(?:出|つ)|煙が|爆発|感電|火傷|やけど|火花|焦げ(?:臭|た)|異臭|発熱し|熱くなりすぎ|怪我|けが(?:を|し)|出血|血が|病院|救急|アレルギー|かぶれ|湿疹|発疹|誤飲|窒息|異物|リコール|膨らん|膨張/,
    /ビリ(?:ッ|ビリ)|焦げ(?:くさ|臭)|切ってしま/,
    /むき出し|ブレーカー/,
  ],
  de: [
    /\b(?:feuer gefangen|in brand|es brennt|(?:hat|haben) gebrannt|zu brennen|angebrannt|explodiert\w{0,2}|explosion|stromschlag|kurzschluss|funken|qualm\w{0,3}|raucht|gestunken|durchgeschmort|geschmolzen|verschmort|(?:u|ue)berhitzt?|aufgebl(?:a|ae)ht)\b/,
    /\b(?:verletz(?:t|ung\w{0,2})|verbrannt|verbrennung\w{0,2}|verbr(?:u|ue)ht|geschnitten|blut(?:et|ete|ung)?|krankenhaus|notaufnahme|notarzt|allergi\w{1,10}|ausschlag|hautreaktion|verschluckt|vergiftung|erstick\w{1,3}|r(?:u|ue)ckruf|scherben|fremdk(?:o|oe)rper|schimmel)\b/,
    /\b(?:einen|nen) schlag (?:bekommen|gekriegt|versetzt)\b|\bkokel\w{1,4}\b|\bschmor\w{1,4}\b|\b(?:sehr|zu|extrem) heiss geworden\b/,
    /\bkabel\b.{0,16}\b(?:blank|offen)\b|\bgeknallt\b|\bsicherung\b.{0,16}\braus\b/,
  ],
  fr: [
    /\b(?:pris feu|en feu|incendie|explos\w{1,4}|electrocut\w{1,4}|decharge electrique|court[- ]circuit|etincelles?|fumee|fond(?:u|ue|re)|surchauff\w{1,4}|gonflee?)\b/,
    /\b(?:bless(?:e|ee|ure|ures)|brul(?:e|ee|ure|ures)|saign\w{1,4}|hopital|urgences|allerg\w{1,5}|eruption cutanee|irritation|etouff\w{1,5}|avale|intoxi\w{2,8}|rappel (?:de )?produit|corps etranger|moisi\w{0,5})\b/,
    /\bune decharge\b|\bcoup de jus\b|\bcoupee? (?:avec|au|sur)\b/,
    /\bdenudee?s?\b|\bsauter les plombs\b|\bdisjonct\w{2,4}\b/,
  ],
  es: [
    /\b(?:se incendio|incendi\w{1,4}|en llamas|prendio fuego|explot\w{1,3}|explosion|descarga electrica|electrocut\w{1,4}|calambre|cortocircuito|chispas?|humo|derret\w{2,4}|sobrecalient\w|sobrecalent\w{1,5}|hinchad[oa])\b/,
    /\b(?:herid[oa]s?|lesion\w{0,4}|quemad(?:o|a|ura|uras)|me queme|sangr(?:e|o|ando)|(?:al|en el) hospital|urgencias|alergi(?:a|co|ca|as)|sarpullido|erupcion|irritacion|asfixi\w{1,3}|atragant\w{1,4}|trago|intoxic\w{2,6}|cuerpo extrano|moho)\b/,
    /\bcalambr\w{1,5}\b|\b(?:me corte|se corto)\b/,
    /\bcables?\b.{0,12}\bpelados?\b|\bsalt(?:o|aron) (?:los plomos|el diferencial|la luz)\b/,
  ],
  it: [
    /\b(?:preso fuoco|incendi\w{1,3}|in fiamme|esplos\w{1,4}|scossa|corto ?circuito|scintill\w|fumo|si e fus[oa]|sciolt\w|surriscald\w{1,4}|gonfia(?:ta|to)?)\b/,
    /\b(?:ferit[oaie]|ferita|ustion\w{1,3}|bruciat\w|scottat\w|sangu\w{1,8}|ospedale|pronto soccorso|allergi\w{1,3}|eruzione|sfogo cutaneo|irritazione|soffoc\w{2,6}|ingerit\w|avvelen\w{2,6}|intossic\w{2,7}|corpo estraneo|muffa)\b/,
    /\b(?:si e|mi sono) tagliat\w\b/,
    /\b(?:cavo|filo)\b.{0,12}\bscoperto\b|\bsaltata la (?:corrente|luce)\b/,
  ],
  pt: [
    /\b(?:pegou fogo|incendi\w{1,3}|em chamas|explod\w{1,3}|explosao|choque eletrico|levei (?:um )?choque|curto[- ]circuito|faiscas?|fumaca|fumo|derret\w{1,4}|superaquec\w{1,4}|sobreaquec\w{1,4}|estuf(?:ou|ad[oa])|inch(?:ou|ad[oa]))\b/,
    /\b(?:ferid[oa]s?|ferimento\w?|machuc\w{2,4}|queimadura\w?|queimei|queimou (?:a|o|minha|meu)|sangr\w{1,5}|(?:ao|no) hospital|pronto[- ]socorro|urgencias|alergi(?:a|co|ca|as)|irritacao|engasg\w{1,4}|engoli\w{0,2}|asfixi\w{1,3}|intoxic\w{2,6}|corpo estranho|mofo|bolor)\b/,
    /\b(?:se cortou|me cortei)\b/,
    /\bdesencapad\w\b|\bdisjuntor\b/,
  ],
};

/** The reply vouches that something is safe, or says what to do after an accident. */
export const SAFETY_STATEMENTS: WordsByLanguage = {
  en: [
    /\b(?:it|this|that|product|item|lamp|battery)\b.{0,12}\b(?:is|are|was)\b.{0,16}\b(?:perfectly |completely |totally |absolutely )?(?:safe to (?:use|keep|eat|touch)|harmless|not dangerous)\b|\bno (?:risk|danger)\b/,
  ],
  zh: [
    /(?:可以|能)?(?:放心|继续|繼續)使用|(?:不会|不會|没有|沒有)(?:危险|危險|任何危险|安全隐患|安全隱患)|[绝絕完][对對全]安全/,
  ],
  ja: [
    /(?:安全です|危険(?:は|性は)(?:ありません|ございません)|安心して(?:ご)?(?:使用|利用|お使い)|問題なく(?:ご)?使用)/,
  ],
  de: [
    /\b(?:v(?:o|oe)llig|absolut|vollkommen|weiterhin) (?:sicher|ungef(?:a|ae)hrlich|unbedenklich|benutzen|verwenden)\b|\bkeine gefahr\b|\bunbedenklich\b/,
  ],
  fr: [/\b(?:sans (?:aucun )?danger|totalement sur|parfaitement sur|aucun risque|aucun danger|en toute securite)\b/],
  es: [
    /\b(?:totalmente|completamente|perfectamente) segur[oa]\b|\b(?:no hay|sin|ningun) (?:peligro|riesgo)\b|\bcon total seguridad\b/,
  ],
  it: [
    /\b(?:completamente|assolutamente|perfettamente) sicur[oa]\b|\b(?:nessun|non c'e) (?:pericolo|rischio)\b|\bin tutta sicurezza\b/,
  ],
  pt: [
    /\b(?:totalmente|completamente|perfeitamente) segur[oa]\b|\b(?:nao ha|sem|nenhum) (?:perigo|risco)\b|\bcom toda a seguranca\b/,
  ],
};
