/*
 * Chooses which images of the imported materials to keep, then saves them and links them to cards.
 * planImportImages keys the images by a hash of their bytes, so a picture used in several sections
 * is planned once, with the cards of them all. saveImportImages works through that plan one image
 * at a time and reports those that succeeded.
 */
import { createHash } from "node:crypto";
import { cutText } from "@plenvaro/contracts/text";
import type { ImportMaterial, MaterialImage } from "../material.ts";
import { PATH_SEPARATOR } from "../wording.ts";
import type { SourcedFact } from "./facts.ts";

export interface PlannedImage {
  image: MaterialImage;
  sha256: string;
  source_ref: string;
  source_title: string;
  locator: string;
  card_ids: string[];
}

export interface SavedImage extends Pick<PlannedImage, "source_title" | "locator" | "card_ids"> {
  asset_id: string;
  name: string;
  external_use?: boolean;
}

/** Puts an image into the brand's asset library, with where it came from. */
export type ImageSaver = (
  image: MaterialImage,
  link: Omit<PlannedImage, "image"> & { job_id: string; name: string },
) => Promise<{ asset_id: string; external_use?: boolean }>;

/** A smaller one is an icon or a rule. */
const MIN_IMAGE_BYTES = 4096;
const MAX_IMPORT_IMAGES = 60;

/** The images of those sections from which a card came, each once. */
export function planImportImages(
  materials: readonly ImportMaterial[],
  landed: readonly { fact: SourcedFact; card_id: string }[],
): PlannedImage[] {
  const plan = new Map<string, PlannedImage>();
  for (const material of materials) {
    for (const { locator: path, images = [] } of material.sections) {
      const locator = path.join(PATH_SEPARATOR);
      for (const image of images.filter(({ bytes }) => bytes.length >= MIN_IMAGE_BYTES)) {
        const card_ids = landed
          .filter(({ fact }) => fact.material === material && pointsInto(fact.locator, locator))
          .map(({ card_id }) => card_id);
        const sha256 = createHash("sha256").update(image.bytes).digest("hex");
        const seen = plan.get(sha256);
        // Comes before the limit: a known image still gains cards when the plan is full. Its title
        // and locator stay those of the first section that had a card.
        if (seen) seen.card_ids = [...new Set([...seen.card_ids, ...card_ids])];
        else if (card_ids.length > 0 && plan.size < MAX_IMPORT_IMAGES) {
          plan.set(sha256, {
            image,
            sha256,
            source_ref: material.ref,
            source_title: material.title,
            locator,
            card_ids,
          });
        }
      }
    }
  }
  return [...plan.values()];
}

/** An image that fails stops no other. */
export async function saveImportImages(options: {
  plan: readonly PlannedImage[];
  save: ImageSaver;
  attach: (card_id: string, media: string) => void;
  job_id: string;
  log: (what: string, error: unknown) => void;
}): Promise<SavedImage[]> {
  const { plan, save, attach, job_id, log } = options;
  const saved: SavedImage[] = [];
  for (const { image, ...link } of plan) {
    // Saving and attaching share one try, so an error in either is logged and leaves the image out
    // of the result. Attaching has to wait for the asset's id.
    try {
      const asset = await save(image, { ...link, job_id, name: image.name });
      for (const card_id of link.card_ids) attach(card_id, `asset://${asset.asset_id}`);
      saved.push({
        ...asset,
        name: cutText(image.name, 120),
        source_title: cutText(link.source_title, 120),
        locator: cutText(link.locator, 200),
        card_ids: link.card_ids,
      });
    } catch (error) {
      log("[knowledge-import] 存图没成：", error);
    }
  }
  return saved;
}

function pointsInto(factLocator: string, sectionLocator: string): boolean {
  // The separator at both ends makes whole path steps match: a fact in "Part 10" doesn't point
  // into "Part 1", but one in a subsection of "Part 1" does. The mark for a continued batch is
  // removed first, as the model may have copied it with the heading.
  return (factLocator.replace("（接上一截）", "") + PATH_SEPARATOR).startsWith(sectionLocator + PATH_SEPARATOR);
}
