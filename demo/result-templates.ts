import { plainText, type Service } from './service';

/** A name alone does not tell which of many Springfields is meant. */
const placeRow = `<div class="searchResultListItem"><%= data.match %>
<small><%- data.properties.country
  ? data.properties.country + ' · ' + (+data.properties.population).toLocaleString('en') + ' inhabitants'
  : data.properties.neighbours === undefined ? '' : 'Country' %></small></div>`;

/** A hit's row, as a deployment would put its own in the place of the shipped one. */
export const answerResultRow: Service = () => plainText(placeRow);
