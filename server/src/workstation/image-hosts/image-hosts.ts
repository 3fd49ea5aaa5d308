/*
 * Keeps the brand's list of hosts that people have added, and shows it beside the shop's own
 * hosts. Those are worked out from the brand's profile at each view and are not saved here, so
 * they follow the profile. Typed domains are normalized before they are compared or stored.
 */
import { ApiError } from "@plenvaro/api";
import type { ImageHost, ImageHostsPort, ImageHostsView } from "@plenvaro/api/routes/workstation/image-hosts";
import { normalizeGenuiHost } from "@plenvaro/contracts/genui";
import type { JsonFileForm } from "@plenvaro/core";
import { isRecord } from "@quorvane-ai/kiv-util-values";
import type { Brand } from "../../assembly/brand.ts";
import { profile } from "../../onboarding/profile/feature.ts";
import { IMAGE_HOSTS_FILE } from "./feature.ts";

const FORM: JsonFileForm<{ version: 1; hosts: ImageHost[] }> = {
  initial: { version: 1, hosts: [] },
  parse(json) {
    // A wrong version or a missing list fails the whole parse, while a single malformed entry is
    // merely dropped below.
    if (!isRecord(json) || json.version !== 1 || !Array.isArray(json.hosts)) throw new Error("no list of hosts");
    return { version: 1, hosts: json.hosts.filter(isImageHost) };
  },
};

export function createImageHosts(brand: Brand): ImageHostsPort {
  const file = brand.openJsonFile(IMAGE_HOSTS_FILE, FORM);
  const facts = brand.server.shared(profile).of(brand.id);

  function view(): ImageHostsView {
    const own = [facts.shopifyDomain(), facts.companyProfile()?.domain];
    // A domain that is missing or can't be normalized adds nothing, and two that normalize alike
    // appear once.
    const shop_hosts = new Set(own.flatMap((domain) => normalizeGenuiHost(domain) ?? []));
    return { hosts: file.read().hosts, shop_hosts: [...shop_hosts] };
  }

  function save(hosts: ImageHost[]): ImageHostsView {
    file.write({ version: 1, hosts });
    return view();
  }

  return {
    view,
    add(typed) {
      const host = normalizeGenuiHost(typed);
      if (host === undefined) throw new ApiError("invalid_input", "这不像一个网站域名");
      const { hosts } = file.read();
      // Adding a known host again writes nothing, so it keeps its first `added_at`.
      return hosts.some((known) => known.host === host)
        ? view()
        : save([...hosts, { host, added_at: brand.clock.now() }]);
    },
    // Input that can't be normalized gives undefined, which equals no stored host, so the list
    // stays as it was.
    remove: (typed) => save(file.read().hosts.filter(({ host }) => host !== normalizeGenuiHost(typed))),
  };
}

function isImageHost(entry: unknown): entry is ImageHost {
  return isRecord(entry) && typeof entry.host === "string" && typeof entry.added_at === "string";
}
