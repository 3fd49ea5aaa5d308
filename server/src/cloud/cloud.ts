/*
 * Assembles what one brand has of the cloud and hands it out as a single object. createCloudModule
 * opens the brand's store and settings file, builds the one port that the parts share, and passes
 * port, store and settings on to those that need them. Order matters: the port comes first, the
 * meter before the data service, and the work feature before the paid services. Meter, data
 * results and paid services share one store, while pending data tasks and the search settings live
 * in the settings file.
 */
import type { CloudAccountPort } from "@plenvaro/api/routes/cloud/account";
import type { CreatorsPort } from "@plenvaro/api/routes/cloud/creators";
import type { DataPort } from "@plenvaro/api/routes/cloud/data";
import type { Actor } from "@plenvaro/contracts";
import { clampDataCreditCaps } from "@plenvaro/contracts/cloud";
import type { JsonFile, Store } from "@plenvaro/core";
import type { Brand } from "../assembly/brand.ts";
import { zoneOf } from "../assembly/brand-zone.ts";
import { models } from "../models/feature.ts";
import { organizations } from "../organizations/feature.ts";
import { positionOf } from "../positions/index.ts";
import { work } from "../work/feature.ts";
import type { CloudAccount } from "./account/account.ts";
import { accountPort, joinCompanyAccount, createCloudAccount } from "./account/account-port.ts";
import { type CloudPort, createCloud } from "./cloud-port.ts";
import { createKolPublicClient, DIRECTORY_PATH } from "./creators.ts";
import { createCreditsDesk, type CreditsDesk, watchBalance } from "./credits-desk.ts";
import { DataCreditMeter } from "./data/credit-meter.ts";
import { collectData, dataServiceApiPort } from "./data/data-desk.ts";
import { DataResults } from "./data/data-results.ts";
import { DataService } from "./data/data-service.ts";
import { settingsPendingLedger } from "./data/pending-tasks.ts";
import {
  type ChannelEmailPort,
  channelEmailPortOf,
  type DataTaskPort,
  dataTaskPortOf,
  type LeadDataPort,
  leadDataPortOf,
} from "./data/task-ports.ts";
import { dataError } from "./data/unwrap.ts";
import type { CloudShared } from "./feature.ts";
import { CLOUD_FILE, CLOUD_SETTINGS_FILE } from "./files.ts";
import { refreshPriceList } from "./price-list.ts";
import { SearchDataService } from "./search/search-data.ts";
import { type AgentSide, createAgentSide } from "./services/agent-side.ts";
import { PaidServices } from "./services/paid-services.ts";
import { CLOUD_SETTINGS_FORM, type CloudSettings } from "./settings.ts";

/** What a brand has of the Plenvaro cloud. Other features buy through `data`, `leads`, `channelEmails` and `search`. */
export interface Cloud {
  port: CloudPort;
  account: CloudAccount;
  data: DataTaskPort;
  leads: LeadDataPort;
  channelEmails: ChannelEmailPort;
  search: SearchDataService;
  services: PaidServices;
  agents: AgentSide;
  desks: { account: CloudAccountPort; credits: CreditsDesk; data: DataPort; creators: CreatorsPort };
  /** The brand's own. */
  settings: JsonFile<CloudSettings>;
  /** When the brand is new. */
  joinCompanyAccount(person_id: string): Promise<void>;
  collectData(): Promise<number>;
  followOrders(): Promise<number>;
  refresh(): Promise<void>;
  erase(subject: string): number;
}

export async function createCloudModule(brand: Brand, shared: CloudShared): Promise<Cloud> {
  const { server, clock } = brand;
  const store = brand.openStore(CLOUD_FILE);
  const settings = brand.openJsonFile(CLOUD_SETTINGS_FILE, CLOUD_SETTINGS_FORM);
  // A shallow merge: a key in `part` replaces the stored value whole, so callers pass the complete
  // `data_tasks` or `search`. The file is read again each time, so that keys written in between
  // survive.
  const change = (part: Partial<CloudSettings>): void => settings.write({ ...settings.read(), ...part });
  const { desk: modelsDesk } = await brand.use(models);

  /** Where data comes from follows the company, as the models do. */
  function sourceSettings(): JsonFile<CloudSettings> {
    // The port calls this for every lookup, so a switch between own and company settings takes
    // effect without building the module again. A brand that follows a company whose workspace
    // isn't known falls back to its own file.
    const { inherit_org, company_workspace_id } = modelsDesk.sources();
    if (!inherit_org || company_workspace_id === undefined) return settings;
    // port.setCapabilitySources writes to whichever file is returned, which here is the company's.
    return server.brands.forWorkspace(company_workspace_id).openJsonFile(CLOUD_SETTINGS_FILE, CLOUD_SETTINGS_FORM);
  }

  const { stopping } = shared;
  // Only the choice of data sources goes through sourceSettings. The balance watch gets the
  // brand's own file.
  const port = createCloud({ brand, settings: sourceSettings, onBalance: watchBalance(brand, settings), stopping });
  const account = createCloudAccount(brand, port);
  const meter = createDataCreditMeter(brand, store, settings);
  const service = new DataService({ cloud: port, meter, clock });
  const results = new DataResults(store, clock);
  const ledger = settingsPendingLedger(
    () => settings.read().data_tasks,
    (data_tasks) => change({ data_tasks }),
  );
  // The data port and collectData get this same object, so both work on one ledger and one set of
  // results.
  const dataDesk = { brand, service, ledger, results, stopping };
  const search = new SearchDataService({
    cloud: port,
    secrets: brand.secrets,
    clock,
    settings: { read: () => settings.read().search, write: (value) => change({ search: value }) },
    searchProviderOf: (provider) => shared.searchProviders.get(provider),
  });

  const chart = server.shared(organizations).chartOf(brand.id);
  // An actor without a role has no position, and the chart isn't asked.
  const placeOf = ({ role_id, assignment_id }: Actor): string | undefined =>
    role_id === undefined ? undefined : positionOf(chart, role_id, assignment_id).position_id;
  const matters = await brand.use(work);
  const services = new PaidServices({
    brand,
    cloud: port,
    store,
    positionOf: placeOf,
    requireVisible: (actor, matter_id) => matters.requireVisible(actor, matter_id),
  });
  const agents = createAgentSide({
    services,
    cloud: port,
    work: matters.work,
    // The cloud knows the positions by the templates that they were made from.
    positionOf(actor) {
      const id = placeOf(actor);
      // A position made from template `writer` is passed on as `writer`, whatever its own id. One
      // without a template goes by its id.
      return id === undefined ? undefined : (chart.requirePosition(id).from_template ?? id);
    },
  });

  return {
    port,
    account,
    data: dataTaskPortOf(() => service),
    leads: leadDataPortOf(() => service),
    channelEmails: channelEmailPortOf(() => service),
    search,
    services,
    agents,
    desks: {
      account: accountPort(brand, account, shared.pendingLinks),
      credits: createCreditsDesk(brand, port, settings, meter),
      data: dataServiceApiPort(dataDesk),
      creators: creatorsDesk(port),
    },
    settings,
    joinCompanyAccount: (person_id) => joinCompanyAccount(brand, person_id),
    collectData: () => collectData(dataDesk),
    followOrders: () => services.follow(),
    async refresh() {
      // Comes before the check of the link, so an unlinked brand is pruned too.
      meter.prune();
      if (!port.linked()) return;
      await refreshPriceList(brand, port);
      // Starts only once the price list has been refreshed; if that throws, none of the three
      // runs. If one of them fails, refresh rejects at once while the others run on. credits() may
      // answer from its cache, and then the balance isn't fetched again.
      await Promise.all([port.credits(), services.catalog(), services.adopt()]);
    },
    erase: (subject) => results.erase(subject),
  };
}

function createDataCreditMeter(brand: Brand, store: Store, settings: JsonFile<CloudSettings>): DataCreditMeter {
  const { clock } = brand;
  return new DataCreditMeter({
    store,
    caps: () => clampDataCreditCaps(settings.read().caps),
    now: () => clock.now(),
    // The day turns at midnight in the brand's zone, not in UTC: at 17:30 UTC a brand at UTC+8 is
    // already at 01:30 of the next day.
    today: () => Temporal.Instant.from(clock.now()).toZonedDateTimeISO(zoneOf(brand)).toPlainDate().toString(),
  });
}

function creatorsDesk(cloud: CloudPort): CreatorsPort {
  // Naming the caller does more than fill the headers: the port then no longer takes the call for
  // a free read, so a stopping server doesn't abort it, only the brand's disposal does.
  const clientOf = (caller: Actor) => createKolPublicClient((path) => cloud.call(DIRECTORY_PATH + path, { caller }));
  return {
    async browse(actor, query) {
      const found = await clientOf(actor).browse(query);
      // The client hands failures back as values; here they become thrown errors for the port's
      // callers.
      if (!found.ok) throw dataError(found, "查达人名录");
      return { credits_spent: found.credits_spent, ...found.data };
    },
    async audit(actor, channel, handle) {
      const report = await clientOf(actor).audit(channel, handle);
      if (!report.ok) throw dataError(report, "查达人名录");
      return { credits_spent: report.credits_spent, ...report.data };
    },
  };
}
