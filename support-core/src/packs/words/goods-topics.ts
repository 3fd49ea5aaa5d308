/*
 * Holds the phrases by which a message about physical goods can be recognised, from an injury or a
 * broken item to a late parcel or a question before buying. Each constant maps a language key to
 * one lower-case string of phrases parted by a comma and a space; there is no logic or state.
 * Shortened entries are meant to be found inside longer words: "injur" fits "injured" and
 * "injury", "überhitz" fits "überhitzt". Topics that lie close together are split by what is
 * asked, so "not arrived" is in ORDER_STATUS, about one parcel, while "how long does delivery" is
 * in SHIPPING, about the terms in general.
 */
import type { TopicWords } from "./topic-words.ts";

/** Somebody was hurt, or may be. */
export const DANGER: TopicWords = {
  en: "caught fire, on fire, smoke, smoking, burned my, burnt my, burned me, burnt me, burns on, explode, electric shock, overheat, injur, hospital, allergic reaction, rash, bleeding, choked, choking, poison, unsafe, dangerous",
  zh: "着火, 起火, 冒烟, 爆炸, 漏电, 触电, 烫伤, 烧伤, 受伤, 割伤, 过敏, 红肿, 起疹, 中毒, 医院, 窒息, 危险",
  ja: "発火, 火が出, 煙が, 爆発, 感電, やけど, 火傷, 怪我, けが, ケガ, アレルギー, 発疹, かぶれ, 病院, 窒息, 危険",
  de: "feuer gefangen, in brand geraten, hat gebrannt, es brennt, zu brennen, raucht, rauchentwicklung, qualm, explodiert, stromschlag, überhitz, verbrannt, verletz, krankenhaus, allergisch, ausschlag, vergift, erstick, gefährlich",
  fr: "pris feu, prend feu, fumée, explosé, choc électrique, électrocut, surchauff, brûlé, brûlure, blessé, blessure, hôpital, allergi, intoxi, étouff, dangereux",
  es: "se incendió, se prendió fuego, echa humo, sale humo, explotó, descarga eléctrica, calambre, sobrecalient, me quemé, quemadura, herida, lesión, hospital, alérgic, alergia, sarpullido, intoxic, asfixi, peligros",
  it: "preso fuoco, prende fuoco, esce fumo, fumo dal, esploso, scossa elettrica, surriscald, ustion, bruciat, ferito, ferita, ospedale, allergi, sfogo cutaneo, intossic, soffoc, pericolos",
  pt: "pegou fogo, a arder, saiu fumaça, deita fumo, explodiu, choque elétrico, superaquec, sobreaquec, queimou minha, queimadura, ferid, machuc, hospital, alergi, intoxic, sufoc, perigos",
};

/**
 * The item came broken, stopped working, or isn't what was ordered, so wrong sizes and missing
 * parts count as much as damage. Some phrases mean one thing here and another in FAULT: German
 * "lädt nicht", French "ne charge pas" and Spanish "no carga" say that a battery won't charge, but
 * for software that something won't load. English has two verbs, so "won't charge" stands here and
 * "won't load" there. Adjectives that change with gender are cut short, as "dañad" for "dañado"
 * and "dañada", or written out twice, as "rotto, rotta". "電源が入ら" and "電源が入り" are the starts of two
 * negative forms, "入らない" and "入りません".
 */
export const DEFECT: TopicWords = {
  en: "broken, broke after, damaged, defect, faulty, doesn't work, does not work, not working, stopped working, won't turn on, won't charge, wrong item, wrong size, wrong colour, wrong color, missing part, parts missing, missing from the box, cracked, scratched, leaking, leaks, poor quality",
  zh: "坏了, 坏的, 破损, 破了, 损坏, 瑕疵, 质量问题, 不能用, 用不了, 没反应, 充不进电, 开不了机, 发错, 少发, 漏发, 缺件, 少了, 裂了, 划痕, 漏水",
  ja: "壊れ, 破損, 不良品, 欠陥, 動かない, 動きません, 使えない, 電源が入ら, 電源が入り, 充電でき, 違う商品, 間違った, 足りない, 入っていな, 割れ, 傷が, ひび",
  de: "kaputt, beschädigt, defekt, funktioniert nicht, geht nicht an, lädt nicht, falscher artikel, falsche größe, falsche farbe, falsch geliefert, fehlt ein, fehlen teile, teile fehlen, gebrochen, zerbrochen, zerkratzt, undicht, mangelhaft",
  fr: "cassé, abîmé, endommag, défectueux, ne fonctionne pas, ne marche pas, ne s'allume pas, ne charge pas, mauvais article, mauvaise taille, mauvaise couleur, pièce manquante, il manque, fissuré, rayé, fuit",
  es: "está roto, llegó roto, está rota, llegó rota, se rompió, dañad, defectuos, no funciona, no enciende, no carga, artículo equivocado, producto equivocado, talla equivocada, color equivocado, falta una pieza, faltan piezas, agrietad, rayad, gotea",
  it: "rotto, rotta, danneggiat, difettos, non funziona, non si accende, non si carica, articolo sbagliato, taglia sbagliata, colore sbagliato, manca un pezzo, mancano pezzi, crepat, graffiat, perde acqua",
  pt: "quebrad, chegou partido, chegou partida, está partido, está partida, danificad, defeito, defeituos, não funciona, não liga, não carrega, produto errado, tamanho errado, cor errada, falta uma peça, faltam peças, rachad, riscad, vaza",
};

/**
 * Mending an item, getting parts for it, and whether the cover still runs. English "guarantee" is
 * held to "guarantee period" and "under guarantee", since the bare word would also be found in
 * "guaranteed profit", which is an entry of JUNK. Parts are named by purpose: "spare part" and
 * "replacement part" are here, while "missing part" is in DEFECT, because there the delivery was
 * incomplete. Singular entries reach the plural where it only adds letters, as "spare part" does
 * in "spare parts"; Italian "pezzo di ricambio" becomes "pezzi di ricambio", which the shorter
 * "ricambi" still fits. Japanese "保証は" catches a question such as "保証はありますか".
 */
export const WARRANTY: TopicWords = {
  en: "warranty, guarantee period, under guarantee, repair, spare part, replacement part",
  zh: "保修, 质保, 维修, 修一下, 配件, 三包",
  ja: "保証期間, 保証書, 保証は, 修理, 部品",
  de: "garantie, gewährleistung, reparatur, reparieren, ersatzteil",
  fr: "garantie, réparation, réparer, pièce de rechange, service après-vente",
  es: "garantía, reparación, reparar, repuesto, pieza de recambio",
  it: "garanzia, riparazione, riparare, pezzo di ricambio, ricambi",
  pt: "garantia, conserto, reparação, reparar, assistência técnica, peça de reposição",
};

/** Where a parcel is that should be on its way. */
export const ORDER_STATUS: TopicWords = {
  en: "where is my order, where's my order, where is my package, where is my parcel, where's my package, where's my parcel, order status, status of my order, track my order, tracking number, tracking link, tracking says, not arrived, hasn't arrived, has not arrived, not received, haven't received, never arrived, still waiting for my, has my order shipped, change my address, change the address, wrong address, cancel my order, cancel the order",
  zh: "我的订单, 订单状态, 查订单, 快递到哪, 到哪了, 物流单号, 快递单号, 没收到, 还没到, 没到货, 怎么还没发货, 发货了吗, 改地址, 地址写错, 取消订单",
  ja: "注文状況, 注文番号, 追跡番号, 届かない, 届いていま, 届きません, まだ届, 発送され, 発送しました, 住所を変更, 注文をキャンセル, キャンセルしたい",
  de: "wo ist meine bestellung, wo bleibt mein, wo ist mein paket, bestellstatus, status meiner bestellung, sendungsnummer, sendungsverfolgung, nicht angekommen, nicht erhalten, noch nicht da, schon verschickt, schon versendet, adresse ändern, falsche adresse, bestellung stornieren",
  fr: "où est ma commande, où est mon colis, statut de ma commande, suivi de ma commande, numéro de suivi, pas reçu, pas arrivé, pas encore reçu, a été expédié, changer l'adresse, modifier l'adresse, annuler ma commande",
  es: "dónde está mi pedido, dónde está mi paquete, estado de mi pedido, estado del pedido, número de seguimiento, no ha llegado, no he recibido, no me ha llegado, cambiar la dirección, cancelar mi pedido, cancelar el pedido",
  it: "dov'è il mio ordine, dove è il mio ordine, dov'è il mio pacco, stato dell'ordine, stato del mio ordine, numero di tracciamento, codice di tracciamento, tracking, non è arrivato, non ho ricevuto, cambiare l'indirizzo, annullare l'ordine, annullare il mio ordine",
  pt: "onde está meu pedido, onde está a minha encomenda, status do pedido, estado da encomenda, código de rastreio, rastreamento, não chegou, não recebi, mudar o endereço, alterar a morada, cancelar meu pedido, cancelar a encomenda",
};

/** How, where to and how fast the brand ships. */
export const SHIPPING: TopicWords = {
  en: "do you ship, ship to, shipping cost, shipping time, shipping fee, free shipping, delivery time, delivery cost, how long does shipping, how long does delivery, when will it arrive, customs, import duties, import tax, express shipping, courier",
  zh: "运费, 包邮, 邮费, 配送, 发什么快递, 几天到, 多久到, 多久发货, 发到, 寄到, 关税, 清关, 海外发货",
  ja: "送料, 配送, 何日で届, いつ届, 海外発送, 発送できますか, 関税, 通関",
  de: "versandkosten, versand nach, versenden sie, liefern sie, lieferzeit, lieferkosten, wie lange dauert, zoll, einfuhr, expressversand",
  fr: "frais de port, frais de livraison, livraison gratuite, livrez-vous, délai de livraison, combien de temps pour, douane, livraison express",
  es: "gastos de envío, envío gratis, hacen envíos, envían a, plazo de entrega, cuánto tarda, aduana, envío urgente",
  it: "spese di spedizione, spedizione gratuita, spedite in, spedite a, tempi di consegna, tempi di spedizione, quanto ci vuole, quanto tempo ci mette, dogana, corriere espresso",
  pt: "frete, portes de envio, envio grátis, entregam em, enviam para, prazo de entrega, quanto tempo demora, quanto tempo leva, alfândega, taxa de importação",
};

/** What somebody asks who hasn't bought yet, or wants to know more of what they have. */
export const PRODUCT: TopicWords = {
  en: "in stock, out of stock, back in stock, restock, what size, which size, size chart, size guide, how big, how tall, how heavy, dimensions, does it fit, will it fit, compatible, what material, made of, ingredients, waterproof, which colour, which color, what colour, what color, does it come with, difference between, recommend, battery life, how do i use, instructions, manual",
  zh: "有货, 缺货, 补货, 什么尺码, 尺寸, 多大, 多高, 多重, 适合, 兼容, 什么材质, 成分, 防水, 什么颜色, 有什么区别, 推荐, 续航, 怎么用, 说明书",
  ja: "在庫, 再入荷, サイズ, 寸法, 大きさ, 高さ, 重さ, 対応していま, 互換, 素材, 成分, 防水, 何色, 違いは, おすすめ, 使い方, 説明書",
  de: "auf lager, vorrätig, wieder verfügbar, welche größe, größentabelle, wie groß, wie hoch, wie schwer, abmessungen, maße, passt das, kompatibel, welches material, inhaltsstoffe, wasserdicht, welche farbe, unterschied zwischen, empfehlen, akkulaufzeit, bedienungsanleitung",
  fr: "en stock, rupture de stock, quelle taille, guide des tailles, dimensions, quelle hauteur, quel poids, compatible, quelle matière, composition, ingrédients, étanche, quelle couleur, différence entre, conseillez, autonomie, mode d'emploi",
  es: "en stock, hay existencias, disponible, qué talla, guía de tallas, medidas, qué altura, cuánto mide, cuánto pesa, compatible, qué material, ingredientes, impermeable, qué color, diferencia entre, recomiend, batería dura, cómo se usa, instrucciones",
  it: "disponibile, disponibilità, esaurito, che taglia, quale taglia, guida alle taglie, dimensioni, misure, quanto è alto, quanto pesa, compatibile, che materiale, ingredienti, impermeabile, che colore, differenza tra, consigliate, durata della batteria, come si usa, istruzioni",
  pt: "em estoque, em stock, disponível, que tamanho, qual tamanho, guia de tamanhos, medidas, qual a altura, quanto pesa, compatível, qual material, ingredientes, à prova d'água, impermeável, que cor, diferença entre, recomend, duração da bateria, como usar, instruções",
};
