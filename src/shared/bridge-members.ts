// The few kinds of member that bridge objects are made of, typed from the subjects' declarations.
// A channel that no subject has declared takes anything and can only fail.

import type { BridgeKit } from './bridge-kit.ts';
import type { ChannelName } from './channels.ts';
import type { PlainRecord } from './plain.ts';
import type { Failure } from './reply.ts';
import type { ArgsOf, EventName, Events, ReplyOf, RequestName } from './requests/declared.ts';

type Args<Channel> = Channel extends RequestName ? ArgsOf<Channel> : unknown[];
type Answer<Channel> = Promise<Channel extends RequestName ? ReplyOf<Channel> : Failure>;
type Payload<Channel> = Channel extends RequestName ? NonNullable<[...ArgsOf<Channel>, never][0]> : PlainRecord;
type Heard<Event> = Event extends EventName ? Events[Event] : unknown;

/** The type of one field of a channel's payload record. */
export type ArgumentField<Channel, Key> = Key extends keyof Payload<Channel> ? Payload<Channel>[Key] : never;

/** One parameter per key; those at the end may be left out when their fields are optional. */
type ParametersFor<Channel, Keys> = Keys extends [...infer Earlier, infer Last]
  ? undefined extends ArgumentField<Channel, Last>
    ? ParametersFor<Channel, Earlier> | AllOf<Channel, Keys>
    : AllOf<Channel, Keys>
  : [];
type AllOf<Channel, Keys extends unknown[]> = { [At in keyof Keys]: ArgumentField<Channel, Keys[At]> };

export function memberMakers(kit: BridgeKit) {
  // Here the types are taken on trust: both ends of a channel are built from the same declaration.
  const send = <Channel extends ChannelName>(channel: Channel, args: unknown[]) =>
    kit.ask(channel, ...args) as Answer<Channel>;
  const listen = <Event extends string>(
    event: Event,
    run: (payload: Heard<Event>) => void,
    shape = (payload: unknown) => payload,
  ) => kit.listen(event, (payload) => run(shape(payload) as Heard<Event>));

  return {
    ask: <Channel extends ChannelName>(channel: Channel, ...args: Args<Channel>) => send(channel, args),

    /** Sends no value, so it is safe to hand to a click handler. */
    bare:
      <Channel extends ChannelName>(channel: Channel) =>
      () =>
        send(channel, []),

    /** Sends its arguments as they are. */
    passes:
      <Channel extends ChannelName>(channel: Channel) =>
      (...args: Args<Channel>) =>
        send(channel, args),

    /** Sends one record that holds its arguments under these keys. */
    packs:
      <Channel extends ChannelName, Keys extends (keyof Payload<Channel> & string)[]>(
        channel: Channel,
        ...keys: Keys
      ) =>
      (...values: ParametersFor<Channel, Keys>) => {
        const given: unknown[] = values;
        return send(channel, [Object.fromEntries(keys.map((key, at) => [key, given[at]]))]);
      },

    /** Subscribes to an event that only says "it happened". */
    signal: (event: string) => (run: () => void) => kit.listen(event, () => run()),

    /** Subscribes to an event and hands on its payload as sent. */
    carries:
      <Event extends string>(event: Event) =>
      (run: (payload: Heard<Event>) => void) =>
        listen(event, run),

    /** The same, with an empty record in place of a missing payload. */
    carriesRecord:
      <Event extends string>(event: Event) =>
      (run: (payload: Heard<Event>) => void) =>
        listen(event, run, (payload) => payload ?? {}),
  };
}
