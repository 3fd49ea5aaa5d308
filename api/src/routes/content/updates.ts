/*
 * Turns HTTP requests into calls on the content updates port, in three groups: the skill feed, the
 * updates of a position and edits to single rows. Handlers parse the body, pick out path values
 * and return the port's view. The groups differ in where permission is decided. Feed and row
 * changes are limited by the owners' route kind, while position routes are open to people and
 * leave the decision to a port made for that person and position.
 */
import type { Actor } from "@plenvaro/contracts";
import { body } from "../../gateway/request-body.ts";
import type { Route } from "../../gateway/route.ts";
import { orgRouteKinds } from "../org/org-requests.ts";
import { applyBody, type ContentUpdatesPort, mergeBody, modeBody, policyBody, rowEditsBody } from "./port.ts";

type PortOf = (actor: Actor) => Promise<ContentUpdatesPort>;

const ROOT = "/v1/content-updates";
/**
 * Contains the `:id` parameter, so a route built on it has to read the position with path("id").
 * An item within it goes by `:item`, which keeps the two values apart.
 */
const POSITION = `${ROOT}/positions/:id`;
/**
 * This and the two texts below only describe answers and aren't checked against the port's types,
 * so a change to a view has to be repeated here.
 */
const FEED =
  "{ off?, mode, last_checked_at?, items: [{ item_id, title, version_in_use, applied?, available?, open_conflicts }] }";
const UPDATES = "{ position_id, linked, policy, can_apply, pending, applied, card_id?, summary? }";
const ROWS = "{ target, edits: [{ op, item_id, value? }], rows }";

/**
 * The groups are joined into one list and share nothing but `portOf`, so a route can be added to
 * one without touching the others.
 */
export function contentUpdateRoutes(portOf: PortOf): Route[] {
  return [...feedRoutes(portOf), ...positionRoutes(portOf), ...rowEditRoutes(portOf)];
}

/**
 * Looking at the feed and its diffs is for people; checking, switching the mode, applying and
 * rolling back are for owners. The last two pass on `person_id`, which the port takes as `by`.
 */
function feedRoutes(portOf: PortOf): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "content");
  return [
    forPeople(
      { method: "get", path: ROOT, operationId: "listContentUpdates", summary: "技能有哪些更新", returns: FEED },
      ({ port }) => port.feed.view(),
    ),
    forOwners(
      {
        method: "post",
        path: `${ROOT}/check`,
        operationId: "checkContentUpdates",
        summary: "现在就看看公开源和云上有没有更新",
        returns: "{ feed, official }，各是 { status: ok / off / failed, carded?, applied?, reason? }",
      },
      ({ port }) => port.check(),
    ),
    forOwners(
      {
        method: "put",
        path: `${ROOT}/mode`,
        operationId: "setContentUpdateMode",
        summary: "同一大版本里干净的技能更新，要不要自动应用",
        body: modeBody,
        returns: FEED,
      },
      async ({ port, context }) => port.feed.setMode((await body(context, modeBody)).mode),
    ),
    forPeople(
      {
        method: "get",
        path: `${ROOT}/items/:item/diff`,
        operationId: "diffContentUpdate",
        summary: "一条技能更新逐段改了什么",
        returns: "{ item_id, title, from_version?, to_version, sections: [{ heading, change, before?, after? }] }",
      },
      ({ port, path }) => port.feed.diff(path("item")),
    ),
    forOwners(
      {
        method: "post",
        path: `${ROOT}/items/:item/apply`,
        operationId: "applyContentUpdate",
        summary: "把一本技能更新到最新版",
        returns: FEED,
      },
      ({ port, actor, path }) => port.feed.apply(path("item"), actor.person_id),
    ),
    forOwners(
      {
        method: "post",
        path: `${ROOT}/items/:item/rollback`,
        operationId: "rollBackContentUpdate",
        summary: "把一本技能退回上一版",
        returns: FEED,
      },
      ({ port, actor, path }) => port.feed.rollback(path("item"), actor.person_id),
    ),
  ];
}

/**
 * Uses `forPeople` even for changes, because who may decide differs by position. The port refuses
 * a change by somebody who may not decide, so a new route that writes must go through it as well.
 */
function positionRoutes(portOf: PortOf): Route[] {
  // What handlers here get as `port` is a function and not an object. The actor is known when the
  // port is resolved, but the position only once the path is read, so the function waits for the
  // id. A request for position "p1" by person "u7" runs port("p1"), which becomes position("p1",
  // "u7"), and then `view` or another call.
  const { forPeople } = orgRouteKinds(async (actor) => {
    const port = await portOf(actor);
    // The person is fixed from the actor, so a handler can choose the position but can't act in
    // another person's name.
    return (position_id: string) => port.position(position_id, actor.person_id);
  }, "content");
  return [
    forPeople(
      {
        method: "get",
        path: POSITION,
        operationId: "getPositionUpdates",
        summary: "一个岗位的官方更新",
        returns: UPDATES,
      },
      ({ port, path }) => port(path("id")).view(),
    ),
    forPeople(
      {
        method: "put",
        path: `${POSITION}/policy`,
        operationId: "setPositionUpdatePolicy",
        summary: "这个岗位的更新先问、自动应用，还是不要",
        body: policyBody,
        returns: UPDATES,
      },
      async ({ port, path, context }) => port(path("id")).setPolicy((await body(context, policyBody)).policy),
    ),
    forPeople(
      {
        method: "post",
        path: `${POSITION}/apply`,
        operationId: "applyPositionUpdates",
        summary: "应用这个岗位的更新，可以逐段选留哪一边",
        body: applyBody,
        returns: UPDATES,
      },
      async ({ port, path, context }) => port(path("id")).apply(await body(context, applyBody)),
    ),
    forPeople(
      {
        method: "post",
        path: `${POSITION}/skip`,
        operationId: "skipPositionUpdates",
        summary: "这周先不更新这个岗位",
        returns: UPDATES,
      },
      ({ port, path }) => port(path("id")).skip(),
    ),
    forPeople(
      {
        method: "post",
        path: `${POSITION}/ai-merge`,
        operationId: "mergePositionUpdate",
        summary: "让模型把自己改过的一段并进新版；只是草稿，什么都不改",
        body: mergeBody,
        returns: "{ text? }",
      },
      async ({ port, path, context }) => port(path("id")).aiMerge(await body(context, mergeBody)),
    ),
    forPeople(
      {
        method: "get",
        path: `${POSITION}/items/:item/diff`,
        operationId: "diffPositionUpdate",
        summary: "一项官方更新逐段改了什么",
        returns: "{ item_id, kind, title, from_version?, to_version, applied, parts }",
      },
      ({ port, path }) => port(path("id")).diff(path("item")),
    ),
    forPeople(
      {
        method: "post",
        path: `${POSITION}/items/:item/rollback`,
        operationId: "rollBackPositionUpdate",
        summary: "把一项官方内容退回上一版，连同当时改掉的自己的改动",
        returns: UPDATES,
      },
      ({ port, path }) => port(path("id")).rollback(path("item")),
    ),
  ];
}

/**
 * Reading is open to people and saving is for owners. A save replaces the stored edits: with two
 * in place, sending one leaves one, and sending an empty list restores the original. A client
 * therefore has to read the current edits and send them all back with its change.
 */
function rowEditRoutes(portOf: PortOf): Route[] {
  const { forPeople, forOwners } = orgRouteKinds(portOf, "content");
  // Shared by the reading and the saving route, which differ only in method. Both handlers take
  // `request` whole, since unpacking its `path` would hide this constant.
  const path = `${ROOT}/rows/:target`;
  return [
    forPeople(
      {
        method: "get",
        path,
        operationId: "getRowEdits",
        summary: "一张内容表或职责的一个列表，和品牌对它的改动",
        returns: ROWS,
      },
      (request) => request.port.rowEdits.get(request.path("target")),
    ),
    forOwners(
      {
        method: "put",
        path,
        operationId: "setRowEdits",
        summary: "存下对它的全部改动；edits 为空就是恢复原样",
        body: rowEditsBody,
        returns: ROWS,
      },
      async (request) =>
        request.port.rowEdits.set(request.path("target"), (await body(request.context, rowEditsBody)).edits),
    ),
  ];
}
