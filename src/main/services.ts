import { type AnyFeature, features } from './features/index.ts';

type SlotsOf<Module> = Module extends { slots: infer Slots } ? Slots : never;
type AllOf<Union> = (Union extends unknown ? (each: Union) => void : never) extends (all: infer All) => void
  ? All
  : never;

/**
 * Every long-lived service, gathered from the features' `slots`. The program owns one instance of each; a slot
 * stays null until its service exists, and whoever reads it asks at the moment of use.
 */
export type ServiceSlots = AllOf<SlotsOf<AnyFeature>>;
export type Services = { [Name in keyof ServiceSlots]: NonNullable<ServiceSlots[Name]> };
export type ServiceGetters = {
  [Name in keyof ServiceSlots as `get${Capitalize<Name>}`]: () => ServiceSlots[Name];
};

export function emptySlots(): ServiceSlots {
  return Object.assign({}, ...features.map(({ slots }) => slots));
}

/** The slots as seen by whoever relies on the order. */
export function builtServices(services: ServiceSlots): Readonly<Services> {
  return new Proxy(services as Services, {
    get(slots, name: keyof Services) {
      if (slots[name] === null) throw new Error(`${name} is not built yet`);
      return slots[name];
    },
  });
}

/** `getUpdater` for the slot `updater`, and so on. */
export function serviceGetters(services: ServiceSlots): ServiceGetters {
  const names = Object.keys(services) as (keyof ServiceSlots)[];
  return Object.fromEntries(
    names.map((name) => [`get${name[0].toUpperCase()}${name.slice(1)}`, () => services[name]]),
  ) as ServiceGetters;
}
