import type { Chance } from './chance.ts';
import { PLACES } from './places.ts';

export interface Stay {
  place: number;
  staysSec: number;
}

const CLIENTS = ['Contoso', 'Fabrikam', 'Northwind'];

const placesWhere = (fits: (place: (typeof PLACES)[number]) => boolean) =>
  PLACES.flatMap((place, index) => (fits(place) ? [index] : []));

/**
 * Work for one client after the other, for a quarter of an hour or some hours each: their documents, and now and then a
 * mail, a chat or a folder, of the same client or of another.
 */
export function* officeStays(chance: Chance): Iterable<Stay> {
  const stay = (places: readonly number[], from: number, to: number): Stay => ({
    place: chance.oneOf(places),
    staysSec: chance.spread(from, to),
  });
  while (true) {
    const client = chance.oneOf(CLIENTS);
    const documents = placesWhere(({ task, isOffice }) => task === client && !isOffice);
    for (let leftSec = chance.spread(900, 9000); leftSec > 0; ) {
      const stays = [stay(documents, 60, 1500)];
      if (chance.is(0.7)) {
        const isOwn = chance.is(0.5);
        stays.push(
          stay(
            placesWhere(({ task, isOffice = false }) => isOffice && (!isOwn || task === client)),
            15,
            600,
          ),
        );
      }
      yield* stays;
      for (const { staysSec } of stays) leftSec -= staysSec;
    }
  }
}
