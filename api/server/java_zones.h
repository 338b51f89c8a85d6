// The timezones of the Java platform that programs name, with their distance from UTC and whether they observe
// daylight saving time. The order of the groups and of the names decides between translations that fit equally
// well.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <string_view>

namespace tanvoro {

/// What two zones have in common when one can stand for the other.
struct ZoneKind {
    int64_t offset;       // of standard time from UTC, in minutes, positive to the west
    bool daylight_saving; // observed for a part of the year

    auto operator<=>(const ZoneKind &) const = default;
};

struct JavaZones {
    ZoneKind kind;
    const char *names; // with blanks between them
};

inline constexpr JavaZones java_zones[] = {
    {{660, false}, "Pacific/Niue Pacific/Apia MIT Pacific/Pago_Pago"},
    {{600, true}, "America/Adak"},
    {{600, false}, "Pacific/Tahiti Pacific/Fakaofo Pacific/Honolulu HST Pacific/Rarotonga"},
    {{570, false}, "Pacific/Marquesas"},
    {{540, true}, "America/Anchorage AST"},
    {{540, false}, "Pacific/Gambier"},
    {{480, true}, "America/Vancouver America/Tijuana America/Los_Angeles PST"},
    {{480, false}, "Pacific/Pitcairn"},
    {{420, true}, "America/Edmonton America/Mazatlan America/Denver MST"},
    {{420, false}, "America/Dawson_Creek America/Phoenix PNT"},
    {{360, true}, "America/Winnipeg Pacific/Easter America/Mexico_City America/Chicago CST"},
    {{360, false},
     "America/Belize America/Regina Pacific/Galapagos America/Guatemala America/Tegucigalpa America/El_Salvador "
     "America/Costa_Rica America/Managua"},
    {{300, true}, "America/Nassau America/Montreal America/Havana America/Grand_Turk America/New_York EST"},
    {{300, false},
     "America/Porto_Acre America/Bogota America/Guayaquil America/Jamaica America/Cayman America/Panama "
     "America/Lima America/Indianapolis IET America/Port-au-Prince"},
    {{240, true},
     "Antarctica/Palmer Atlantic/Bermuda America/Cuiaba America/Halifax Atlantic/Stanley America/Thule "
     "America/Asuncion America/Santiago"},
    {{240, false},
     "America/Antigua America/Anguilla America/Curacao America/Aruba America/Barbados America/La_Paz "
     "America/Manaus America/Dominica America/Santo_Domingo America/Grenada America/Guadeloupe America/Guyana "
     "America/St_Kitts America/St_Lucia America/Martinique America/Montserrat America/Puerto_Rico PRT "
     "America/Port_of_Spain America/St_Vincent America/Tortola America/St_Thomas America/Caracas"},
    {{210, true}, "America/St_Johns CNT"},
    {{180, true}, "America/Fortaleza America/Godthab America/Miquelon America/Sao_Paulo BET"},
    {{180, false}, "America/Cayenne America/Paramaribo America/Montevideo America/Buenos_Aires AGT"},
    {{120, false}, "America/Noronha Atlantic/South_Georgia"},
    {{60, true}, "America/Scoresbysund Atlantic/Azores"},
    {{60, false}, "Atlantic/Jan_Mayen Atlantic/Cape_Verde"},
    {{0, true}, "Atlantic/Faeroe Atlantic/Canary Europe/Dublin Europe/Lisbon Europe/London WET"},
    {{0, false},
     "Africa/Ouagadougou Africa/Abidjan Africa/Accra Africa/Banjul Africa/Conakry Africa/Bissau Atlantic/Reykjavik "
     "Africa/Monrovia Africa/Casablanca Africa/Timbuktu Africa/Nouakchott Atlantic/St_Helena Africa/Freetown "
     "Africa/Dakar Africa/Sao_Tome Africa/Lome GMT UTC"},
    {{-60, true},
     "Europe/Andorra Europe/Tirane Europe/Vienna Europe/Brussels Europe/Zurich Europe/Prague Europe/Berlin "
     "Europe/Copenhagen Europe/Madrid Europe/Gibraltar Europe/Budapest Europe/Rome Europe/Vaduz Europe/Luxembourg "
     "Europe/Monaco Europe/Malta Africa/Windhoek Europe/Amsterdam Europe/Oslo Europe/Warsaw Europe/Stockholm "
     "Europe/Belgrade Europe/Paris ECT"},
    {{-60, false},
     "Africa/Luanda Africa/Porto-Novo Africa/Bangui Africa/Kinshasa Africa/Douala Africa/Libreville Africa/Malabo "
     "Africa/Niamey Africa/Lagos Africa/Ndjamena Africa/Tunis Africa/Algiers"},
    {{-120, true},
     "Europe/Sofia Europe/Minsk Asia/Nicosia Africa/Cairo ART Europe/Helsinki Europe/Athens Asia/Jerusalem "
     "Asia/Amman Asia/Beirut Europe/Vilnius Europe/Chisinau Europe/Bucharest Europe/Kaliningrad Asia/Damascus "
     "Europe/Kiev Europe/Istanbul EET Europe/Simferopol"},
    {{-120, false},
     "Africa/Tripoli Africa/Bujumbura Africa/Gaborone Africa/Lubumbashi Africa/Maseru Africa/Blantyre "
     "Africa/Maputo Africa/Kigali Africa/Mbabane Africa/Lusaka Africa/Harare CAT Africa/Johannesburg "
     "Europe/Tallinn Europe/Riga"},
    {{-180, true}, "Asia/Baghdad Europe/Moscow"},
    {{-180, false},
     "Africa/Khartoum Asia/Bahrain Africa/Djibouti Africa/Asmera Africa/Addis_Ababa EAT Africa/Nairobi "
     "Indian/Comoro Asia/Kuwait Indian/Antananarivo Asia/Qatar Africa/Mogadishu Africa/Dar_es_Salaam "
     "Africa/Kampala Asia/Aden Indian/Mayotte Asia/Riyadh"},
    {{-210, true}, "Asia/Tehran MET"},
    {{-240, true}, "Asia/Yerevan NET Asia/Baku Asia/Aqtau Europe/Samara Asia/Tbilisi"},
    {{-240, false}, "Asia/Dubai Indian/Mauritius Asia/Muscat Indian/Reunion Indian/Mahe"},
    {{-270, false}, "Asia/Kabul"},
    {{-300, true}, "Asia/Bishkek Asia/Aqtobe Asia/Yekaterinburg"},
    {{-300, false},
     "Indian/Kerguelen Indian/Chagos Indian/Maldives Asia/Dushanbe Asia/Ashkhabad Asia/Tashkent Asia/Karachi PLT"},
    {{-330, false}, "Asia/Calcutta IST"},
    {{-345, false}, "Asia/Katmandu"},
    {{-360, true}, "Asia/Almaty Asia/Novosibirsk"},
    {{-360, false}, "Antarctica/Mawson Asia/Thimbu Asia/Colombo Asia/Dacca BST"},
    {{-390, false}, "Indian/Cocos Asia/Rangoon"},
    {{-420, true}, "Asia/Krasnoyarsk"},
    {{-420, false}, "Indian/Christmas Asia/Jakarta Asia/Phnom_Penh Asia/Vientiane Asia/Saigon VST Asia/Bangkok"},
    {{-480, true}, "Asia/Ulan_Bator Asia/Irkutsk"},
    {{-480, false},
     "Antarctica/Casey Australia/Perth Asia/Brunei Asia/Hong_Kong Asia/Ujung_Pandang Asia/Macao Asia/Kuala_Lumpur "
     "Asia/Manila Asia/Singapore Asia/Taipei Asia/Shanghai CTT"},
    {{-540, true}, "Asia/Yakutsk"},
    {{-540, false}, "Asia/Jayapura Asia/Pyongyang Asia/Seoul Pacific/Palau Asia/Tokyo JST"},
    {{-570, true}, "Australia/Adelaide Australia/Broken_Hill"},
    {{-570, false}, "Australia/Darwin ACT"},
    {{-600, true}, "Australia/Hobart Asia/Vladivostok Australia/Sydney AET"},
    {{-600, false},
     "Antarctica/DumontDUrville Pacific/Truk Pacific/Guam Pacific/Saipan Pacific/Port_Moresby Australia/Brisbane"},
    {{-630, true}, "Australia/Lord_Howe"},
    {{-660, true}, "Asia/Magadan"},
    {{-660, false}, "Pacific/Ponape Pacific/Efate Pacific/Guadalcanal SST Pacific/Noumea Pacific/Kosrae"},
    {{-690, false}, "Pacific/Norfolk"},
    {{-720, true}, "Pacific/Fiji Antarctica/McMurdo Asia/Kamchatka Pacific/Auckland NST Asia/Anadyr"},
    {{-720, false}, "Pacific/Tarawa Pacific/Majuro Pacific/Nauru Pacific/Funafuti Pacific/Wake Pacific/Wallis"},
    {{-765, true}, "Pacific/Chatham"},
    {{-780, true}, "Pacific/Tongatapu"},
    {{-780, false}, "Pacific/Enderbury"},
    {{-840, false}, "Pacific/Kiritimati"},
};

/// Calls the function with each name of a group.
template <class Use>
void for_each_name(const JavaZones &zones, Use use) {
    std::string_view names = zones.names;
    for (size_t end; !names.empty(); names.remove_prefix(end + (end < names.size())))
        use(names.substr(0, end = std::min(names.find(' '), names.size())));
}

} // namespace tanvoro
