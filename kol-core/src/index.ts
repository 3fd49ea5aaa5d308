export { KOL_CHANNEL_IDS, type KolChannel, kolChannelOfRole } from "./channels.ts";
