import type { WordsByLanguage } from "../denylist/denylist-pack.ts";

/** The customer wants their data gone, or to know what is kept. */
export const DATA_REQUESTS: WordsByLanguage = {
  en: [
    /\b(?:delete|erase|remove|wipe|destroy|close)\b.{0,24}\b(?:my|all)\b.{0,24}\b(?:data|account|information|details|records|profile)\b/,
    /\b(?:gdpr|ccpa|right to (?:be forgotten|erasure|access)|data (?:protection|subject|privacy) (?:request|officer|authority)|subject access request|what data do you (?:have|hold|store))\b/,
    /\b(?:remove|delete|take) me (?:from|off)\b|\bforget (?:everything|all|what) you know about me\b|\b(?:which|what) (?:\w{1,12} )?(?:data|information) do you (?:have|hold|store|keep)\b/,
  ],
  zh: [
    /(?:[删刪]除|[注註][销銷]|清除|抹去)[^。？！?!\n]{0,10}(?:[个個]人信息|[个個]人[资資]料|[数數]据|[资資]料|[账帳賬][号號户戶]|[隐隱]私)|被[遗遺]忘[权權]|[隐隱]私[权權]/,
  ],
  ja: [
    /(?:個人情報|データ|アカウント|登録情報|会員情報).{0,10}(?:削除|消去|抹消|開示)|退会(?:したい|を?(?:希望|お願い))/,
  ],
  de: [
    /\b(?:l(?:o|oe)sch\w{1,5}|entfern\w{1,4})\b.{0,40}\b(?:daten|konto|kundenkonto|account|profil)\b|\b(?:daten|konto|kundenkonto|account|profil)\b.{0,30}\b(?:l(?:o|oe)sch\w{1,5}|entfernen)\b|\b(?:dsgvo|datenauskunft|datenschutzbeh(?:o|oe)rde|datenschutzbeauftragte\w?|recht auf vergessen\w{0,6})\b/,
  ],
  fr: [
    /\b(?:supprim\w{1,5}|effac\w{1,5}|suppression)\b.{0,30}\b(?:donnees|compte|informations|profil)\b|\b(?:rgpd|cnil|droit a l'(?:oubli|effacement)|droit d'acces)\b/,
  ],
  es: [
    /\b(?:elimin\w{1,5}|borr\w{1,5}|suprim\w{1,5}|supresion|baja)\b.{0,30}\b(?:datos|cuenta|informacion|perfil)\b|\b(?:rgpd|aepd|derecho al olvido|proteccion de datos)\b/,
  ],
  it: [
    /\b(?:cancell\w{1,6}|elimin\w{1,6}|rimoz\w{1,4}|rimuov\w{1,5})\b.{0,30}\b(?:dati|account|profilo|informazioni)\b|\b(?:gdpr|garante (?:della|per la) privacy|diritto all'oblio)\b/,
  ],
  pt: [
    /\b(?:apag\w{1,5}|elimin\w{1,5}|exclu\w{1,5}|remov\w{1,4})\b.{0,30}\b(?:dados|conta|informac\w{1,4}|perfil|cadastro)\b|\b(?:lgpd|rgpd|cnpd|direito ao esquecimento|protecao de dados)\b/,
  ],
};

/** The reply says that data was deleted, or will be. */
export const DATA_STATEMENTS: WordsByLanguage = {
  en: [
    /\b(?:we|i)(?:'ll| will|'ve| have)\b.{0,24}\b(?:delet(?:e|ed)|eras(?:e|ed)|remov(?:e|ed)|clos(?:e|ed))\b.{0,24}\b(?:data|account|information|details|records)\b|\b(?:data|account|information)\b.{0,16}\b(?:has|have|will) been? ?(?:be )?(?:deleted|erased|removed)\b/,
  ],
  zh: [
    /(?:已|会|會|将|將|帮您|幫您|为您|為您)[^。？！?!\n]{0,8}(?:[删刪]除|[注註][销銷]|清除)[^。？！?!\n]{0,10}(?:信息|[资資]料|[数數]据|[账帳賬][号號户戶])/,
  ],
  ja: [/(?:個人情報|データ|アカウント|登録情報).{0,10}(?:削除|消去|抹消)(?:いたし|しました|します|させていただ)/],
  de: [/\b(?:wir|ich)\b.{0,50}\b(?:daten|konto|kundenkonto|account)\b.{0,20}\b(?:gel(?:o|oe)scht|l(?:o|oe)schen)\b/],
  fr: [/\b(?:nous|je)\b.{0,24}\b(?:supprim\w{1,6}|effac\w{1,6})\b.{0,24}\b(?:donnees|compte|informations)\b/],
  es: [/\b(?:hemos|vamos a|eliminaremos|borraremos)\b.{0,40}\b(?:datos|cuenta|informacion)\b/],
  it: [/\b(?:abbiamo|provvederemo|cancelleremo|elimineremo)\b.{0,40}\b(?:dati|account|profilo)\b/],
  pt: [/\b(?:vamos|iremos|apagamos|apagaremos|excluimos|excluiremos|eliminamos)\b.{0,40}\b(?:dados|conta|cadastro)\b/],
};
