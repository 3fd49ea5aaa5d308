/*
 * Manages the list of sites from which images in answers may load. Members can read the list,
 * while adding and removing go through the owners' kind of route. Both kinds come from
 * `orgRouteKinds`, which is given the port lookup and hands each handler its port.
 */
import type { Actor } from "@plenvaro/contracts";
import { z } from "zod";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";

export interface ImageHost {
  host: string;
  added_at: string;
}

/**
 * Adding and removing return this whole view too, so a client can redraw from the answer without a
 * second read. The two lists stay apart because only `hosts` holds entries that somebody added.
 */
export interface ImageHostsView {
  hosts: ImageHost[];
  /** The brand's shop and its company's site, which nobody has to add. */
  shop_hosts: string[];
}

export interface ImageHostsPort {
  view(): ImageHostsView;
  add(host: string): ImageHostsView;
  remove(host: string): ImageHostsView;
}

const HostBody = z.object({ host: z.string() });

/** An image's address can carry data out of the house, so only an owner widens the list. */
export function imageHostRoutes(portOf: (actor: Actor) => Promise<ImageHostsPort>): Route[] {
  const { forMembers, forOwners } = orgRouteKinds(portOf, "settings");
  // The delete route spreads this first and then sets its own `path` with the host in it; in the
  // reverse order the shared path would win and `path("host")` would have nothing to read.
  const shared = { path: "/v1/image-hosts", returns: "{ hosts: { host, added_at }[], shop_hosts }" };
  return [
    forMembers(
      { ...shared, method: "get", operationId: "listImageHosts", summary: "回答里的图片可以从哪些网站加载" },
      ({ port }) => port.view(),
    ),
    forOwners(
      { ...shared, method: "post", operationId: "addImageHost", summary: "允许一个网站的图片", body: HostBody },
      async ({ port, context }) => port.add((await body(context, HostBody)).host),
    ),
    forOwners(
      {
        ...shared,
        method: "delete",
        path: "/v1/image-hosts/:host",
        operationId: "removeImageHost",
        summary: "不再允许这个网站的图片",
      },
      ({ port, path }) => port.remove(path("host")),
    ),
  ];
}
