import assert from "node:assert/strict";
import { test } from "node:test";
import * as profiles from "@plenvaro/contracts/profiles";
import { assertSurvivesJunk } from "../junk.ts";

const CHANNEL = "UCabcdefghijKLMNOPQRSTUV";

test("the more trustworthy name wins, and a placeholder is the weakest", () => {
  const named = (text: string) => ({ value: text.split("|")[0] ?? "", source: text.split("|")[1] ?? "" });
  for (const [current, incoming, expected] of [
    [undefined, "Anna|model", "replace Anna|model"],
    ["annacooks|handle", "AnnaCooks|page", "same AnnaCooks|page"],
    ["Anna Lee|user", "anna  lee|page", "same Anna Lee|user"],
    ["Anna Lee|", "Anna|sheet_import", "replace Anna|sheet_import"],
    ["Anna Lee|", "Anna|model", "conflict Anna Lee|model"],
    ["Anna Lee|model", "@annacooks|page", "keep Anna Lee|model"],
    ["annacooks|user", "Anna|model", "replace Anna|model"],
    ["Anna Lee|constructor", "Anna|user", "conflict Anna Lee|constructor"],
    ["Anna|constructor", "ANNA|user", "same Anna|constructor"],
  ] as const) {
    const { outcome, value, source } = profiles.resolveProfileName(
      current && named(current),
      named(incoming),
      "annacooks",
    );
    assert.equal(`${outcome} ${value}|${source}`, expected);
  }
});

test("placeholder names", () => {
  for (const name of ["\u3000", "＠Anna.Lee", "Anna (@anna.lee)", "安娜（ anna.lee ）", "A (b) [anna.lee]"]) {
    assert.ok(profiles.isPlaceholderName(name, "@anna.lee"), name);
  }
  for (const name of ["Anna", "Anna Lee", "(anna.lee)", "Anna (Official)", "Anna (anna.lee) cooks"]) {
    assert.ok(!profiles.isPlaceholderName(name, "@anna.lee"), name);
  }
  assert.ok(!profiles.isPlaceholderName("@", "@"));
});

test("contact tiers", () => {
  const sources = [
    "user:card",
    "manual",
    "username",
    "public_profile_bio",
    "cloud",
    " reply ",
    "constructor",
    undefined,
  ];
  assert.deepEqual(sources.map(profiles.contactSourceTier), [
    "user",
    "user",
    "other",
    "public_profile",
    "library",
    "reply",
    "other",
    "other",
  ]);
});

test("an address names its country, whatever its street is called", () => {
  for (const [address, code] of [
    ["185 China Basin St, San Francisco, CA 94107", "US"],
    ["12 Canada Square, London E14 5AB", "GB"],
    ["Santa Fe, New Mexico 87501", "US"],
    ["Flat 3, 1 Nathan Road,\nHong Kong SAR, China", "HK"],
    ["Nanshan District, Shenzhen, P.R. China 518000", "CN"],
    ["Sydney, New South Wales 2000", "AU"],
    ["Torstraße 1, 10119 Berlin, Germany", "DE"],
    ["香港九龍彌敦道1號", "HK"],
    ["110台北市信義區市府路1號", "TW"],
    ["〒150-0002 東京都渋谷区", "JP"],
    ["서울특별시 강남구", "KR"],
    ["青岛市市南区香港中路8号", "CN"],
    ["澳门路150号", "CN"],
    ["地址：香港九龙旺角弥敦道 1 号", "HK"],
    ["RM 1, 香港九龍旺角", "HK"],
    ["灣仔軒尼詩道1號，香港", "HK"],
    ["愛知県名古屋市中区栄1-1", "JP"],
    ["屏東縣屏東市", "TW"],
    ["500 Market St, San Francisco, United States (US)", "US"],
    ["Berlin, DE 10115", undefined],
    ["Jakarta, ID 12190", undefined],
    ["Boston, New England", undefined],
    ["1 Main Street", undefined],
  ] as const) {
    assert.equal(profiles.inferCountry(address), code, address);
  }
  assert.deepEqual(
    [" Asia/Taipei", "Asia/Urumqi", "Asia/Tokyo"].map((tz) => profiles.inferCountry("", tz)),
    ["TW", "CN", undefined],
  );
});

test("every address of an account gives its one URL", () => {
  for (const [platform, raw, expected] of [
    ["youtube", "m.youtube.com/@AnnaCooks/videos?si=1", "www.youtube.com/@annacooks"],
    ["youtube", `http://YouTube.com/channel/${CHANNEL}/about`, `www.youtube.com/channel/${CHANNEL}`],
    ["youtube", "youtube.com/@安娜", "www.youtube.com/@%E5%AE%89%E5%A8%9C"],
    ["instagram", "instagram.com/Anna.Lee/reels/?igsh=1", "www.instagram.com/anna.lee"],
    ["tiktok", "https://www.tiktok.com/%40anna/video/1", "www.tiktok.com/@anna"],
    ["facebook", "m.facebook.com/profile.php?ref=a&id=100012345", "www.facebook.com/profile.php?id=100012345"],
    ["facebook", "facebook.com/people/Anna-Lee/100012345/", "www.facebook.com/profile.php?id=100012345"],
    ["facebook", "facebook.com/pg/AnnaCooks/about", "www.facebook.com/annacooks"],
    ["facebook", "zh-cn.facebook.com/AnnaCooks", "www.facebook.com/annacooks"],
    ["facebook", "facebook.com/media/set/?set=a.1", "www.facebook.com/fallback"],
    ["instagram", "instagram.com/s/aGln", "www.instagram.com/fallback"],
    ["unknown", "mobile.twitter.com/Anna/status/1", "x.com/anna"],
    ["youtube", "youtube.com/watch?v=1", "www.youtube.com/@fallback"],
    ["x", "instagram.com/anna", "x.com/fallback"],
    ["x", "x.com.other.example/anna", "x.com/fallback"],
    ["x", "https://user@x.com/anna", "x.com/fallback"],
    ["constructor", "instagram.com/p/abc", "www.instagram.com/fallback"],
  ] as const) {
    const url = profiles.canonicalProfileUrl(platform, raw, { handle: " @fallback" });
    assert.equal(url, `https://${expected}`);
    assert.equal(profiles.canonicalProfileUrl(platform, url), url);
  }
  for (const platform of profiles.PLATFORMS) {
    for (const handle of ["", "..", "a/../b", "a?b=c"])
      assert.equal(profiles.canonicalProfileUrl(platform, "", { handle }), undefined);
  }
});

test("a public URL holds no tracking and lets nobody in", () => {
  assert.equal(profiles.publicUrlOf(" HTTPS://Anna.example?utm_source=a&fbclid=b#top"), "https://anna.example/");
  assert.equal(
    profiles.publicUrlOf("https://a.example/accounting?keyword=a%20b&si=1&author=c"),
    "https://a.example/accounting?keyword=a+b&author=c",
  );
  const paths = ["?access_token=1", "?X-Amz-Signature=1", "?%6Bey=1", "wp-admin/", "a".repeat(300)];
  for (const url of [
    "a.example",
    "ftp://a.example",
    "https://me@a.example",
    "http://localhost/",
    ...paths.map((path) => `https://a.example/${path}`),
  ]) {
    assert.equal(profiles.publicUrlOf(url), undefined, url);
  }
});

test("public contacts are cleaned, kept once and capped", () => {
  const contacts = [
    { kind: "website", value: "anna@a.example" },
    { kind: "email", value: "MAILTO:Anna@A.example?subject=hi", label: ` 商务\n ${"😀".repeat(50)}` },
    { kind: "email", value: "anna@a.example" },
    { kind: "email", value: "logo@2x.png" },
    { kind: "phone", value: "https://a.example" },
    { kind: "agency", value: "anna@a.example", label: " " },
    { kind: "agency", value: "https://a.example/@anna" },
  ];
  assert.deepEqual(profiles.sanitizePublicContacts(contacts), [
    { kind: "email", value: "anna@a.example", label: `商务 ${"😀".repeat(37)}` },
    { kind: "agency", value: "anna@a.example" },
    { kind: "agency", value: "https://a.example/@anna" },
  ]);
  const many = Array.from({ length: 50 }, (_, n) => ({ kind: "email", value: `a${n}@a.example` }));
  assert.equal(profiles.sanitizePublicContacts(many).length, profiles.MAX_PUBLIC_CONTACTS);
});

test("a public profile holds only what has a value", () => {
  const page = {
    display_name: " Anna\n\u202eLee",
    url: "twitter.com/Anna",
    channel: "x",
    category: "Beauty, beauty / Skin  care、美妆",
    language: "ZH-Hant-tw",
    region: "us",
  };
  assert.deepEqual(profiles.sanitizePublicProfile(page), {
    display_name: "Anna Lee",
    profile_url: "https://x.com/anna",
    categories: ["beauty", "skin care", "美妆"],
    language: "zh-Hant-TW",
    region: "US",
  });
  assert.deepEqual(
    profiles.sanitizePublicProfile({
      url: "https://x.com/",
      category: ",",
      language: "constructor",
      region: "12 Main St",
    }),
    {},
  );
  assert.deepEqual([" ENGLISH", "简体中文", "en-abcdefgh-abcdef-ab"].map(profiles.publicLanguageOf), [
    "en",
    "zh-Hans",
    undefined,
  ]);
});

test("nothing that reads outside values throws on junk", async () => {
  const rules = Object.entries(profiles).flatMap(([name, rule]) =>
    typeof rule === "function" && name !== "resolveProfileValue" ? [[name, rule] as const] : [],
  );
  await assertSurvivesJunk(
    {
      ...Object.fromEntries(rules),
      handles: (handle, raw) =>
        profiles.PLATFORMS.map((platform) => profiles.canonicalProfileUrl(platform, raw, { handle })),
      paths: (path) => profiles.canonicalProfileUrl("", `youtube.com/@${typeof path === "string" ? path : "%"}`),
      contacts: (value, label) => profiles.sanitizePublicContacts([{ kind: "other", value, label }]),
    },
    "value source handle kind label display_name url channel category language region".split(" "),
  );
});
